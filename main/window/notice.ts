/*
 * Builds the list of commands that can show a message on the current platform, and runs them in
 * turn until one succeeds. If all of them fail, the message is dropped without an error.
 */
import { runProgram } from "./system";

type Command = [program: string, args: string[], env?: Record<string, string>];

const TITLE = "Kivrel";
/**
 * The text comes from an environment variable, so quotes or `$` in it can't be read as part of the
 * script.
 */
const WINDOWS_SCRIPT = `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($env:KIVREL_TEXT, "${TITLE}", "OK", "Error")`;
const MAC_SCRIPT = `on run argv
  display alert "${TITLE}" message (item 1 of argv) as critical
end run`;

function commands(text: string): Command[] {
  // The text is an argument of the script, not a part of its source, so it needs no escaping.
  if (process.platform === "darwin") return [["osascript", ["-e", MAC_SCRIPT, text]]];
  if (process.platform === "win32") {
    // PowerShell expects the encoded command as Base64 of UTF-16LE text.
    const code = Buffer.from(WINDOWS_SCRIPT, "utf16le").toString("base64");
    return [["powershell.exe", ["-NoProfile", "-STA", "-EncodedCommand", code], { KIVREL_TEXT: text }]];
  }
  return [
    ["zenity", ["--error", "--no-markup", `--title=${TITLE}`, `--text=${text}`]],
    ["kdialog", ["--title", TITLE, "--error", text]],
    ["notify-send", ["--urgency=critical", TITLE, text]],
    ["xmessage", ["-center", "-title", TITLE, text]],
  ];
}

/**
 * Shows a message outside the editor's window, for example when the window can't be opened. Uses the first program of
 * the system that can show messages.
 */
export async function showNotice(text: string): Promise<void> {
  for (const [program, args, env] of commands(text)) {
    const shown = await runProgram(program, args, { env }).then(
      () => true,
      () => false,
    );
    if (shown) return;
  }
}
