/** The picture worker's assets. In the single-file bundle, app/build.ts replaces this module with their contents. */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

/** Its file, or its bundled code. */
export const workerSource: URL | string = new URL('./picture-worker.js', import.meta.url)

export const jpegDecoderWasm: Uint8Array = readFileSync(
  createRequire(import.meta.url).resolve('@jsquash/jpeg/codec/dec/mozjpeg_dec.wasm'),
)
