// @ts-check
import { createJimp } from '@jimp/core'
import bmp from '@jimp/js-bmp'
import gif from '@jimp/js-gif'
import jpeg from '@jimp/js-jpeg'
import png from '@jimp/js-png'
import { methods as crop } from '@jimp/plugin-crop'
import { methods as resize } from '@jimp/plugin-resize'

/** Jimp with only the formats and plugins used here. The full package takes twice the memory and load time. */
export const Jimp = createJimp({ formats: [bmp, gif, jpeg, png], plugins: [crop, resize] })
