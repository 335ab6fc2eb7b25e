import { Worker } from 'node:worker_threads'
import { Mutex } from 'async-mutex'
import { StatusError } from '../../Types/status-error'
import { promiseTimeout } from '../common/timing'
import type { ImageSize, PictureHeader } from './picture-header'
import { jpegDecoderWasm, workerSource } from './picture-worker-files'

export interface ScaleJob {
  image: Uint8Array
  format: PictureHeader['format']
  /** Of the JPEG that is made. */
  size: ImageSize
  /** Crops to the top-left square first. */
  cropToSquare?: boolean
  quality: number
}

const TIME_LIMIT_MS = 60_000
/**
 * The last defence against a file that misleads its decoder. A worker's `resourceLimits` don't count buffers, so the
 * growth of the process's RSS is polled.
 */
const MEMORY_LIMIT = 512 * 1024 * 1024
const MEMORY_CHECK_MS = 20

/** A photo takes up to 300 MB while it is decoded. */
const oneAtATime = new Mutex()

/** Scales a picture off the event loop. The worker is terminated afterwards: only that frees its memory. */
export const scaleInWorker = (job: ScaleJob): Promise<Buffer> =>
  oneAtATime.runExclusive(async () => {
    const maxRss = process.memoryUsage.rss() + MEMORY_LIMIT
    let memoryCheck: NodeJS.Timeout | undefined
    const worker = new Worker(workerSource, {
      eval: typeof workerSource === 'string',
      workerData: { ...job, jpegDecoderWasm },
      // Don't inherit the process's loaders and preloaded modules
      execArgv: [],
      env: {},
    })
    try {
      return await promiseTimeout<Buffer>(TIME_LIMIT_MS, (resolve, reject) => {
        memoryCheck = setInterval(() => {
          if (process.memoryUsage.rss() > maxRss) reject(new Error('The picture takes too much memory'))
        }, MEMORY_CHECK_MS)
        const died = (why: unknown) => reject(new StatusError(`The picture worker died: ${why}`, { statusCode: 503 }))
        worker.on('error', died).once('exit', died)
        worker.once('message', ({ jpeg, failure }: { jpeg?: Uint8Array; failure?: string }) =>
          jpeg ? resolve(Buffer.from(jpeg)) : reject(new Error(`The picture can't be decoded: ${failure}`)),
        )
      })
    } finally {
      clearInterval(memoryCheck)
      await worker.terminate()
    }
  })
