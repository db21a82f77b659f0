import "../../main.tsx";
import { useAppStore } from "../../state/app-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { captureTerminalForTransfer, terminalInstanceMap } from "../terminal-cache.ts";

Object.assign(window, {
  useSftpStore,
  useConnectionStore,
  useAppStore,
  captureTerminalForTransfer,
  terminalInstanceMap,
});
