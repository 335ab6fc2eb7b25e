import type { Readable } from 'node:stream'
import type { Logger } from '../../Types/logger'
import { loadOptionalModule } from './optional-module'
import { readAll } from './thumbnails'

/** The duration in seconds, from the file's metadata. Rejects if the optional `music-metadata` is not installed. */
export async function getAudioDuration(audio: Uint8Array | string | Readable): Promise<number | undefined> {
  const { parseBuffer, parseFile, parseStream } = await loadOptionalModule('music-metadata')
  const options = { duration: true }
  const read = () => {
    if (audio instanceof Uint8Array) return parseBuffer(audio, undefined, options)
    return typeof audio === 'string' ? parseFile(audio, options) : parseStream(audio, undefined, options)
  }
  return (await read()).format.duration
}

/** A voice note's amplitude in 64 steps from 0 to 100, or `undefined` without the optional decoder or on an error. */
export async function getAudioWaveform(
  audio: Uint8Array | string | Readable,
  logger?: Logger,
): Promise<Uint8Array | undefined> {
  try {
    const { default: decode } = await loadOptionalModule('audio-decode')
    const { channelData } = await decode(await readAll(audio))
    return waveformOf(channelData[0])
  } catch (error) {
    logger?.debug(`Failed to generate waveform: ${error}`)
    return undefined
  }
}

const STEPS = 64

export function waveformOf(samples: Float32Array): Uint8Array {
  const length = Math.floor(samples.length / STEPS)
  const means = Array.from({ length: STEPS }, (_, step) => {
    const block = samples.subarray(step * length, (step + 1) * length)
    return block.reduce((sum, sample) => sum + Math.abs(sample), 0) / length
  })
  const scale = 1 / Math.max(...means)
  // Silence makes this NaN, which a Uint8Array stores as 0
  return Uint8Array.from(means, mean => Math.floor(100 * (mean * scale)))
}
