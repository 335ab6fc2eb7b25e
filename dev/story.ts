/** How `npm start` shows its demonstration to a person. */

export const tell = (text: string): void => console.error(`\n# ${text}`)

/** A line of the channel without its base64 and without routine log events, which "getRecentLogs" still has. */
export function showAbridged(line: string): void {
  const { name, payload } = JSON.parse(line)
  if (name === 'log' && payload.level === 'info') return
  console.log(JSON.stringify({ name, payload }, (key, value) => (key === 'qrDataUrl' ? abridge(value) : value)))
}

const abridge = (text: string) => `${text.slice(0, 30)}… (${text.length} characters)`

/** The engine logs every stream error as an error, also the one with which each pairing ends. */
export function showEngineLog(line: string): void {
  if (!line.includes('{"tag":"stream:error","attrs":{"code":"515"}}')) console.error(line)
}
