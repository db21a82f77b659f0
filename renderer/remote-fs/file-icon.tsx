import {
  Database,
  File,
  FileArchive,
  FileBraces,
  FileChartPie,
  FileCode,
  FileCog,
  FileImage,
  FileMusic,
  FilePlay,
  FileSpreadsheet,
  FileTerminal,
  FileText,
  FileType,
  Folder,
  type LucideIcon,
  Package,
} from "lucide-react";
import { memo } from "react";
import { getFileIconClass } from "./file-icon-class.ts";
import "./file-icon.css";

const KINDS: [LucideIcon, string][] = [
  [Folder, "folder"],
  [FileArchive, "compress"],
  [FileImage, "png jpg jpeg gif bmp ico webp cdr"],
  [FilePlay, "mp4 webm wmv avi mkv mov mpg mpeg rm rmvb swf"],
  [FileMusic, "wma"],
  [FileCode, "js css html java lua php py"],
  [FileTerminal, "sh"],
  [FileBraces, "json"],
  [FileCog, "xml"],
  [FileText, "log"],
  [FileType, "doc pdf"],
  [FileSpreadsheet, "xls"],
  [FileChartPie, "ppt"],
  [Database, "sql access"],
  [Package, "apk"],
];
const PICTURES = new Map(KINDS.flatMap(([Icon, names]) => names.split(" ").map((name) => [`${name}-icon`, Icon])));

/** The icon beside a remote name. Without a name it is that of a plain file. */
export const SystemFileIcon = memo(function SystemFileIcon(props: { name?: string; isDirectory?: boolean }) {
  const iconClass = getFileIconClass(props.name ?? "", props.isDirectory ?? false);
  const Icon = PICTURES.get(iconClass) ?? File;
  return <Icon className={`remote-file-icon ${iconClass}`} aria-hidden="true" />;
});
