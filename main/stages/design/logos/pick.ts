// Lets people choose a logo of their own. The screen gets the logo and a token; the file itself stays here.

import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { pickedFiles } from '../../../core/picked-files'
import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import type { ShellWindow } from '../../../shell/types'
import type { PickedLogo } from '../identity/records'
import { sanitizeSvg } from './clean'
import { svgColors } from './colors'
import { drawingForOneColor } from './in-one-color'
import { vectorize } from './trace'
import { embedPicture } from './tracing/decode'

const MAX_UPLOAD = 5 * 1024 * 1024
const MAX_SVG = 1_000_000
const RASTER = ['.png', '.jpg', '.jpeg', '.webp']

interface Pick {
  logo: PickedLogo
  /** The file as it was picked. */
  bytes: Uint8Array
  /** ".png" */
  ext: string
}

/** The logos that people have picked, by the tokens that the screen has for them. */
const picks = pickedFiles<Pick>()

export const pickedLogo = picks.find

/** Null: the user has chosen none. `onDark`: the logo is for dark backgrounds. */
export async function pickLogo(
  over: ShellWindow,
  onDark = false,
): Promise<Result<{ token: string; logo: PickedLogo } | null>> {
  const filters = [{ name: 'Logo (SVG, PNG, JPEG, WebP)', extensions: ['svg', 'png', 'jpg', 'jpeg', 'webp'] }]
  const [path] = await shell().dialogs.openFiles(
    { title: 'Upload your logo', button: 'Upload', filters },
    over,
  )
  if (!path) return ok(null)
  const bytes = await read(path)
  if (!bytes.ok) return bytes
  const ext = extname(path).toLowerCase()
  const logo = await logoOf(basename(path), ext, bytes.data, onDark)
  if (!logo.ok) return logo
  return ok({ token: picks.keep({ logo: logo.data, bytes: bytes.data, ext }), logo: logo.data })
}

const invalid = (message: string) => fail('invalid_file', message)

async function read(path: string): Promise<Result<Uint8Array>> {
  const file = await stat(path).catch(() => null)
  if (!file?.isFile()) return invalid('Pick an image file.')
  if (file.size > MAX_UPLOAD) return invalid('Logos up to 5 MB can be uploaded.')
  try {
    return ok(await readFile(path))
  } catch (error) {
    return invalid(`Couldn’t read ${basename(path)}: ${(error as Error).message}`)
  }
}

async function logoOf(
  fileName: string,
  ext: string,
  bytes: Uint8Array,
  onDark: boolean,
): Promise<Result<PickedLogo>> {
  if (ext === '.svg') {
    if (bytes.length > MAX_SVG) return invalid('That SVG is over 1 MB. Export a simpler one.')
    const svg = sanitizeSvg(new TextDecoder().decode(bytes))
    if (!svg) return invalid(`${fileName} isn’t an SVG with a drawing in it.`)
    // The product's visitors lack the logo's typeface, and would see it in another one.
    if (/<text[\s>]/.test(svg)) {
      return invalid(
        `${fileName} has text that would change its typeface. Convert the text to outlines, then upload it again.`,
      )
    }
    return withOneColor({ fileName, svg, colors: svgColors(svg), from: 'svg' }, onDark)
  }

  if (!RASTER.includes(ext)) return invalid('Upload an SVG, PNG, JPEG or WebP file.')

  const traced = await vectorize(bytes, onDark)
  if (traced === 'differs') {
    const svg = await embedPicture(bytes)
    if (svg) return withOneColor({ fileName, svg, colors: [], from: 'raster' }, onDark)
    return invalid(
      `As an SVG, ${fileName} wouldn’t look the same: it has shades or details that would be lost. Upload the logo as SVG, or as a PNG on a transparent background.`,
    )
  }
  if (traced) return withOneColor({ fileName, ...traced, from: 'raster' }, onDark)
  return invalid(
    `Couldn’t read a clear logo from ${fileName}. Upload it as SVG, or as a PNG on a plain or transparent background.`,
  )
}

/** Adds the drawing for one color. The version for dark backgrounds needs none: it is only shown as it is. */
async function withOneColor(logo: PickedLogo, onDark: boolean): Promise<Result<PickedLogo>> {
  const oneColor = onDark ? null : await drawingForOneColor(logo.svg)
  if (oneColor === 'lost') {
    return invalid(
      `${logo.fileName} would lose its drawing in one color. Upload an SVG of plain shapes, without pictures or patterns in it.`,
    )
  }
  return ok(oneColor ? { ...logo, oneColor } : logo)
}
