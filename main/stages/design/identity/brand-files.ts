// The user's own logos in the repository, where agents can look at them.

import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { placeInside, type StageFile } from '../../../git'
import { BRAND_DIR } from './document'
import type { Asked, Stage03Memory } from './memory'
import { folderOf } from './paid-for'

/** The names that are written here. */
const OWN = /^logo(-dark)?(\.svg|-upload\.\w+)$/

export function brandFiles({ step }: Stage03Memory, { kit }: Asked): StageFile[] {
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

/** What lies there of a brand that the user has given up: whoever finds it would take it for theirs. */
export async function formerBrand(
  record: Stage03Memory,
  { kit }: Asked,
  brand: readonly StageFile[],
): Promise<StageFile[]> {
  const folder = dirname(
    await placeInside({ dir: folderOf(record), display: 'the repository' }, `${BRAND_DIR}/logo.svg`),
  )
  const names = await readdir(folder).catch(() => [])
  // A logo that is kept has its picture from before.
  const pictures = [kit?.logo?.from === 'raster' && 'logo', kit?.logoDark?.from === 'raster' && 'logo-dark']
    .filter(name => name && !brand.some(({ path }) => path.includes(`/${name}-upload.`)))
    .map(name => `${name}-upload.`)
  return names
    .filter(name => OWN.test(name) && !pictures.some(picture => name.startsWith(picture)))
    .map(name => `${BRAND_DIR}/${name}`)
    .filter(path => !brand.some(file => file.path === path))
    .map(path => ({ path, content: null }))
}
