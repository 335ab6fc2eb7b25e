/** Terminal output for the demo of `npm start`. */

export const printStep = (text: string): void => console.error(`\n# ${text}`)

/** Prints a channel line with its QR data URL shortened. Skips info logs, which "getRecentLogs" still returns. */
export function showAbridged(line: string): void {
  const { name, payload } = JSON.parse(line)
  if (name === 'log' && payload.level === 'info') return
  console.log(JSON.stringify({ name, payload }, (key, value) => (key === 'qrDataUrl' ? abridge(value) : value)))
}

const abridge = (text: string) => `${text.slice(0, 30)}… (${text.length} characters)`

/** Logged in every run: the 515 stream error that ends a pairing, and the wait for a history that does not come. */
const EXPECTED = ['{"tag":"stream:error","attrs":{"code":"515"}}', 'Timeout in AwaitingInitialSync']

export function showEngineLog(line: string): void {
  if (!EXPECTED.some(text => line.includes(text))) console.error(line)
}
