// Reads what the record needs from outside its log: the documents that the design follows, and the text of its own.

import { readStageFile } from '../../../git'
import { getArtifactContent } from '../../../session'
import { digestOf } from '../../common/documents'
import { targetOf } from '../../common/record'
import { parseProductFeatures } from '../../definition'
import { DESIGN_MD } from './inventory'
import { DESCRIPTION, type Stage04Memory } from './memory'
import { parseStyleguideTokens } from './tokens'

/** Only newer versions are read. What can't be read now is tried again the next time. */
export async function readInputs(r: Stage04Memory): Promise<void> {
  const readNew = async (what: 'product' | 'styleguide', take: (text: string) => void) => {
    const artifact = r[what]
    if (!artifact || artifact.currentVersion === r.readVersions[what]) return
    const content = await getArtifactContent(artifact.id)
    if (!content.ok) return
    take(content.data)
    r.readVersions = { ...r.readVersions, [what]: artifact.currentVersion }
  }
  await Promise.all([
    readNew('product', text => {
      r.features = parseProductFeatures(text)
    }),
    readNew('styleguide', text => {
      r.tokens = parseStyleguideTokens(text)
    }),
  ])
}

/**
 * Reads what couldn't be read before. Throws when the features are still unknown: without them, a design would seem to lack
 * nothing.
 */
export async function mustKnowFeatures(r: Stage04Memory): Promise<void> {
  await readInputs(r)
  if (r.product && r.product.currentVersion !== r.readVersions.product) {
    throw new Error(`Couldn’t read ${r.product.fileName}. Try again.`)
  }
}

/** The text of DESIGN.md. A version that somebody has uploaded by hand takes the file's place. */
export async function readDescription(r: Stage04Memory): Promise<void> {
  const artifact = r.artifacts[DESCRIPTION]
  const isTheirs = artifact?.producedByRunId === null
  const file = isTheirs || !r.checkout ? null : await readStageFile(targetOf(r), DESIGN_MD).catch(() => null)
  const isSaved = Boolean(file) && digestOf(file!) === artifact?.checksum
  const saved = isSaved || !artifact ? null : await getArtifactContent(artifact.id)
  r.savedDescription = (saved?.ok && saved.data) || (isSaved ? file : r.savedDescription)
  r.description = file || r.savedDescription || r.description
}
