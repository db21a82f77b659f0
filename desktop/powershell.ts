/** Scripts are fixed texts. What they work on reaches them as environment variables, where it can change nothing. */
export function powershell(script: string, environment: Record<string, string> = {}) {
  const prelude = "$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.Encoding]::UTF8; ";
  const args = ["-NoProfile", "-NonInteractive", "-Sta", "-WindowStyle", "Hidden", "-Command", prelude + script];
  return { program: "powershell.exe", args, environment };
}
