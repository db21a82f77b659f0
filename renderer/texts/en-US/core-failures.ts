/** The core words its failures in Chinese. Each "{}" stands for a value, in the same order in both languages. */
export const CORE_FAILURES: Record<string, string> = {
  // Documents
  "不是普通文件，无法打开": "This is not a regular file",
  "文件过大，编辑器最多打开 16 MB": "The file is too large; the editor opens up to 16 MB",
  "文件过大，编辑器最多保存 16 MB": "The file is too large; the editor saves up to 16 MB",
  "远程文件自打开后已发生变化，拒绝覆盖":
    "The file has changed on the server since it was opened and was not overwritten",
  "远程文件已被删除，拒绝覆盖": "The file has been deleted on the server",
  "保存后大小校验失败: {}": "The saved file has the wrong size: {}",
  "第 {} 行的字符“{}”无法用 {} 编码保存，请删除它或改用其他编码":
    'Line {}: "{}" cannot be saved as {}. Remove it or choose another encoding',
  "第 {} 行含有无法解码的字节（显示为 {}），保存会破坏它们，拒绝覆盖":
    "Line {} holds bytes that could not be decoded (shown as {}); saving would destroy them",

  // Archives
  不支持的压缩格式: "This archive format is not supported",
  权限必须是3或4位八进制数字: "Permissions must be 3 or 4 octal digits",
  拒绝解压到根目录: "An archive cannot be extracted into the root directory",
  解压目标已存在且不是目录: "The target exists and is not a directory",
  "解压目标已存在，且未启用覆盖": "The target exists, and overwriting is off",
  "没有权限写入目录: {}": "No permission to write to the directory {}",
  "没有权限替换文件: {}": "No permission to replace the file {}",

  // File operations
  远程路径不能为空: "The remote path must not be empty",
  远程命令被中止: "The remote command was aborted",
  "远程命令失败，退出码 {}": "The remote command failed with exit code {}",
  "无法检查远程路径: {}": "Cannot check the remote path {}",
  "源路径不存在: {}": "The source does not exist: {}",
  "目标路径已存在: {}": "The target already exists: {}",
  源路径与目标路径不能相同: "The source and the target are the same",
  "不支持复制此类型: {}": "This kind of file cannot be copied: {}",
  合并策略只适用于两个目录: "Only two directories can be merged",
  "移动操作不支持合并目录，请使用复制合并": "A move cannot merge directories; copy instead",
  复制目录必须启用递归模式: "A directory can only be copied recursively",
  复制暂存目标类型校验失败: "The copy is not of the same kind as its source",
  "所有者格式应为 user 或 user:group": "The owner must be user or user:group",
  拒绝用文件替换目录目标: "A file cannot replace a directory",
  "拒绝用文件替换目录目标: {}": "A file cannot replace the directory {}",
  拒绝用文件替换远程目录: "A file cannot replace a directory",
  拒绝用文件替换远程符号链接:
    "This is a symbolic link, which is not replaced with a file; use the file that it points to",
  拒绝用目录替换非目录目标: "A directory can only replace a directory",
  拒绝替换符号链接或特殊文件: "A symbolic link or special file cannot be replaced",
  拒绝用符号链接或特殊文件替换目标: "A symbolic link or special file cannot replace the target",

  // Transfers
  不支持下载指向目录的符号链接: "A symbolic link to a directory cannot be downloaded",
  不支持下载特殊文件: "A special file cannot be downloaded",
  远端路径不是目录: "The remote path is not a directory",
  找不到传输记录: "There is no record of this transfer",
  找不到活动传输: "The transfer is not running",
  该传输不支持暂停: "This transfer cannot be paused",
  "该续传记录属于另一台服务器，无法在此连接继续": "The transfer belongs to another server and cannot be resumed here",
  "远程文件修改时间已变更，无法续传": "The remote file has been modified; the transfer cannot be resumed",
  "远程文件大小已变更，无法续传": "The remote file's size has changed; the transfer cannot be resumed",
  "远端暂存文件不存在，无法续传（请重新上传）": "The partial file is gone from the server; upload it again",
  本地文件不完整: "The local file is incomplete",
  "本地文件不可用: {}": "The local file is not available: {}",
  "上传后大小校验失败: {}": "The uploaded file has the wrong size: {}",
  "下载后大小校验失败: {}": "The downloaded file has the wrong size: {}",
  "文件传输超时（{}s）：已放弃该文件": "The file was given up after {} s",
  "创建远程目录失败: {}": "Cannot create the remote directory: {}",
  "扫描远程目录失败: {}": "Cannot scan the remote directory {}",
  "无法读取远端文件信息，无法开始下载: {}": "Cannot read the remote file: {}",
  "无法读取远端目录信息，无法开始下载: {}": "Cannot read the remote directory: {}",
  "目录上传有 {} 个文件失败": "{} file(s) of the folder failed to upload",
  "目录下载有 {} 个文件失败": "{} file(s) of the folder failed to download",
  "目录包含不支持的符号链接或特殊文件: {}": "The folder holds symbolic links or special files: {}",
  "远程目录包含本地文件系统无法区分的同名路径: {}": "The folder holds names that this computer cannot tell apart: {}",
  "镜像有 {} 个多余项目未能删除: {}": "{} extra item(s) could not be deleted: {}",
};
