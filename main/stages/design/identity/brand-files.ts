// The user's own logos as files of the repository, where agents can look at them.

import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { placeInside, type StageFile } from '../../../git'
import { BRAND_DIR } from './document'
import type { IdentityInputs, Stage03Memory } from './memory'
import { checkoutFolder } from './paid-for'

/** Names of the files that `brandFiles` writes. Whatever else lies in the folder is somebody else's. */
const LOGO_NAMES = /^logo(-dark)?(\.svg|-upload\.\w+)$/

export function brandFiles({ step }: Stage03Memory, { kit }: IdentityInputs): StageFile[] {
  const { logo, logoDark } = kit ?? {}
  return [
    ...(logo ? [{ path: `${BRAND_DIR}/logo.svg`, content: logo.svg }] : []),
    ...(logoDark ? [{ path: `${BRAND_DIR}/logo-dark.svg`, content: logoDark.svg }] : []),
    ...(step?.uploads ?? []).map(({ name, ext, base64 }) => ({
      path: `${BRAND_DIR}/${name}-upload${ext}`,
      content: Buffer.from(base64, 'base64'),
    })),
  ]
}

/**
 * The logo files that the user no longer uses, each with `content: null`, which deletes it: whoever finds them would take them for
 * the product's. `brand`: the files of the present logos.
 */
export async function formerBrandFiles(
  record: Stage03Memory,
  { kit }: IdentityInputs,
  brand: readonly StageFile[],
): Promise<StageFile[]> {
  const repository = { dir: checkoutFolder(record), display: 'the repository' }
  // `placeInside` takes a file's path. It refuses folders that are links out of the repository.
  const folder = dirname(await placeInside(repository, `${BRAND_DIR}/logo.svg`))
  const fileNames = await readdir(folder).catch(() => [])

  // A logo of the last run that goes on being used isn't uploaded again, so its picture is still that run's file.
  const rasterLogos = [
    ...(kit?.logo?.from === 'raster' ? ['logo'] : []),
    ...(kit?.logoDark?.from === 'raster' ? ['logo-dark'] : []),
  ]
  const keptPictures = rasterLogos
    .map(name => `${name}-upload.`)
    .filter(start => !brand.some(({ path }) => path.includes(`/${start}`)))

  return fileNames
    .filter(name => LOGO_NAMES.test(name) && !keptPictures.some(start => name.startsWith(start)))
    .map(name => `${BRAND_DIR}/${name}`)
    .filter(path => !brand.some(file => file.path === path))
    .map(path => ({ path, content: null }))
}
