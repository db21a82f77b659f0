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

  "写入文件失败，原内容保存在: {}": "The file could not be written. Its old content is kept in {}",
  "写入文件失败，原内容未变: {}": "The file could not be written and is as it was: {}",

  // Remote Desktop
  "RDP 远程桌面仅支持 Windows 系统": "Remote Desktop is available on Windows only",
  "RDP 连接需要密码": "A Remote Desktop connection needs a password",
  "无法保存远程桌面凭据: {}": "Cannot store the Remote Desktop credentials: {}",

  // Moving tabs
  "新窗口没能在 20 秒内就绪，请重试（多次失败可重启应用）":
    "The new window was not ready within 20 seconds. Try again, or restart the application if it keeps failing",
  该标签正在移动: "The tab is already being moved",
  该标签已关闭: "The tab was closed",
  原窗口已关闭: "The source window has gone",
  目标窗口在显示标签前已关闭: "The window was closed before it showed the tab",

  // Updates and feedback
  此版本未设置更新服务: "This build has no update service",
  "更新地址必须使用 HTTPS": "The update address must use HTTPS",
  更新信息响应过大: "The update information is too large",
  "JSON 解析失败": "The answer is not valid JSON",
  超时: "Timed out",
  下载超时: "The download timed out",
  更新下载重定向过多: "The download was redirected too often",
  "SHA256 校验失败": "The package failed its SHA-256 check",
  更新包未通过本次更新检查: "The package is not the one that the last check found",
  升级包路径不合法: "The path of the update package is not valid",
  升级包未通过完整性校验: "The update package has not been verified",
  升级包不存在: "The update package is missing",
  "升级包在下载后已被修改，拒绝安装": "The update package has changed since its download and was not installed",
  从源码运行时无法在应用内更新: "A program that runs from its sources cannot update itself",
  "安装目录需要管理员权限，无法在应用内更新：请从官网下载最新版安装包覆盖安装":
    "The installation folder needs administrator rights. Download the latest version from the website and install it",
  独立更新辅助程序缺失: "The update installer is missing",
  更新运行时副本不完整: "The installer's copy of the program is incomplete",
  "新版本无法启动（{}）": "The new version could not start ({})",
  "退出码 {}": "exit code {}",
  网络错误: "Network error",

  // Archives
  不支持的压缩格式: "This archive format is not supported",
  权限必须是3或4位八进制数字: "Permissions must be 3 or 4 octal digits",
  拒绝解压到根目录: "An archive cannot be extracted into the root directory",
  解压目标已存在且不是目录: "The target exists and is not a directory",
  "解压目标已存在，且未启用覆盖": "The target exists, and overwriting is off",
  "没有权限写入目录: {}": "No permission to write to the directory {}",
  "没有权限替换文件: {}": "No permission to replace the file {}",

  "连接已断开，解压出的文件会在重新连接后全部放入目标目录":
    "The connection was lost. What was extracted is put into the target when it is back",
  "部分文件未能放入目标目录，它们保留在: {}": "Some files could not be put into the target. They are kept in {}",

  // File operations
  远程路径不能为空: "The remote path must not be empty",
  远程命令被中止: "The remote command was aborted",
  "服务器没有应答，命令没有执行": "The server did not answer, and the command was not carried out",
  "命令没有及时完成，可能仍会执行": "The command did not finish in time and may still be carried out",
  "文件夹的内容过多，无法列出": "The folder holds too much to be listed",
  命令的输出过多: "The command printed too much",
  "服务器不能执行命令: {}": "The server runs no commands: {}",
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
  "服务器没有给出文件大小，且内容超过 16 MB，无法下载":
    "The server names no size for this file, which holds more than 16 MB, so it cannot be downloaded",
  连接配置不存在: "The connection no longer exists",
  "系统没有可打开该类型文件的程序（{}）": "No program on this system opens this kind of file ({})",
  "压缩包大小校验失败: {}": "The downloaded archive has the wrong size: {}",
  "远程打包失败：压缩包为空": "Packing on the server gave an empty archive",
  "目标目录在解压期间被重新创建，拒绝覆盖": "The target folder exists and was not overwritten",
  归档缺少预期的根目录: "The archive lacks the folder that was asked for",
  归档包含无效路径: "The server sent an invalid path",
  "归档包含绝对路径: {}": "The server sent an absolute path: {}",
  "归档包含冲突路径: {}": "The archive holds this path twice: {}",
  "归档路径越界: {}": "This path leads out of the target folder: {}",
  "归档路径不属于目标目录: {}": "This path is not part of the folder: {}",
  连接已断开: "The connection was lost",
  续传暂存路径无效: "The path of the partial file is not valid",
  传输记录不属于当前会话: "The transfer belongs to another session",
  "传输 ID 已在使用": "The transfer is running already",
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

  // Credential vault
  主密码错误或凭据库已损坏: "Wrong credential password, or the credential vault is damaged",
  "凭据密码错误，或该备份的凭据包已损坏": "Wrong credential password, or the backup's credential bundle is damaged",
  "主密码至少需要 8 个字符": "The credential password must have at least 8 characters",
  不能撤销当前正在使用的设备: "The device in use cannot be revoked",
  当前凭据库不允许无恢复重置: "This credential vault can still be opened and is not reset",
  凭据库已经初始化: "The credential vault is set up already",
  凭据库尚未初始化: "The credential vault is not set up yet",
  凭据库尚未解锁: "The credential vault is locked",
  凭据库数据格式无效: "The credential vault's data is damaged",
  此凭据库未设置跨电脑恢复密码: "This credential vault has no credential password",
  当前系统无法使用安全自动登录: "This system has no secure storage for automatic unlock",
  当前系统无法创建安全自动登录记录: "This system has no secure storage for automatic unlock",
  当前系统无法解密已保存的凭据: "This system cannot decrypt the saved credentials",
  "已保存的凭据无法解密，请重新输入": "The saved credentials cannot be decrypted; enter them again",
  "密码解密失败：不支持的加密格式或数据已损坏":
    "The saved password cannot be decrypted: its format is unknown or it is damaged",

  // Backup and reset
  "色值必须是 #RGB / #RRGGBB / #RRGGBBAA 形式": "A color must be #RGB, #RRGGBB or #RRGGBBAA",
  已取消退出: "Quitting was cancelled",

  // Tunnels
  隧道不存在: "There is no such tunnel",
  "启动隧道失败: {}": "{}", // the page says what was tried
  "隧道自动启动失败：{}": "Tunnel auto-start failed: {}",
  "{}（启动隧道失败: {}）、{}": "{} ({}), {}",
  "{}（启动隧道失败: {}）": "{} ({})",
};
