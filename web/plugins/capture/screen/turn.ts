/** True from the click on the start button until the capture has ended. Only one capture can run at a time. */
let captureRunning = false;

export const isCaptureRunning = (): boolean => captureRunning;

export function beginCapture(): boolean {
  if (captureRunning) return false;
  captureRunning = true;
  return true;
}

export function endCapture(): void {
  captureRunning = false;
}
