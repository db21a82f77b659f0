/**
 * Returns the command for a PowerShell script. Values must be passed as environment variables, not as part of the
 * script, so that nothing in them can be run as code.
 */
export function powershell(script: string, environment: Record<string, string> = {}) {
  const prelude = "$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.Encoding]::UTF8; ";
  const args = ["-NoProfile", "-NonInteractive", "-Sta", "-WindowStyle", "Hidden", "-Command", prelude + script];
  return { program: "powershell.exe", args, environment };
}
