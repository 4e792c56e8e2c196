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
export async function readInputs(record: Stage04Memory): Promise<void> {
  const readNew = async (what: 'product' | 'styleguide', take: (text: string) => void) => {
    const artifact = record[what]
    if (!artifact || artifact.currentVersion === record.readVersions[what]) return
    const content = await getArtifactContent(artifact.id)
    if (!content.ok) return
    take(content.data)
    record.readVersions = { ...record.readVersions, [what]: artifact.currentVersion }
  }
  await Promise.all([
    readNew('product', text => {
      record.features = parseProductFeatures(text)
    }),
    readNew('styleguide', text => {
      record.tokens = parseStyleguideTokens(text)
    }),
  ])
}

/**
 * Reads what couldn't be read before. Throws when the features are still unknown: without them, a design would seem to lack
 * nothing.
 */
export async function mustKnowFeatures(record: Stage04Memory): Promise<void> {
  await readInputs(record)
  if (record.product && record.product.currentVersion !== record.readVersions.product) {
    throw new Error(`Couldn’t read ${record.product.fileName}. Try again.`)
  }
}

/** The text of DESIGN.md. A version that somebody has uploaded by hand takes the file's place. */
export async function readDescription(record: Stage04Memory): Promise<void> {
  const artifact = record.artifacts[DESCRIPTION]
  const isTheirs = artifact?.producedByRunId === null
  const file =
    isTheirs || !record.checkout ? null : await readStageFile(targetOf(record), DESIGN_MD).catch(() => null)
  const isSaved = Boolean(file) && digestOf(file!) === artifact?.checksum
  const saved = isSaved || !artifact ? null : await getArtifactContent(artifact.id)
  record.savedDescription = (saved?.ok && saved.data) || (isSaved ? file : record.savedDescription)
  record.description = file || record.savedDescription || record.description
}
