// Reads what the record of stage 04 needs beside its log: the features and the styleguide that the design follows, and the text of
// DESIGN.md.

import { readStageFile } from '../../../git'
import { getArtifactContent } from '../../../session'
import { digestOf } from '../../common/documents'
import { targetOf } from '../../common/record'
import { parseProductFeatures } from '../../definition'
import { DESIGN_MD } from './inventory'
import { DESCRIPTION, type Stage04Memory } from './memory'
import { parseStyleguideTokens } from './tokens'

/** Reads only versions that weren't read before. What can't be read now is tried again the next time. */
export async function readInputs(record: Stage04Memory): Promise<void> {
  const readIfNew = async (name: 'product' | 'styleguide', use: (text: string) => void) => {
    const artifact = record[name]
    if (!artifact || artifact.currentVersion === record.readVersions[name]) return
    const content = await getArtifactContent(artifact.id)
    if (!content.ok) return
    use(content.data)
    record.readVersions = { ...record.readVersions, [name]: artifact.currentVersion }
  }
  await Promise.all([
    readIfNew('product', text => {
      record.features = parseProductFeatures(text)
    }),
    readIfNew('styleguide', text => {
      record.tokens = parseStyleguideTokens(text)
    }),
  ])
}

/**
 * Reads what couldn't be read before. Throws when the features are still unknown: without them, a design would seem to lack
 * nothing.
 */
export async function requireFeatures(record: Stage04Memory): Promise<void> {
  await readInputs(record)
  if (record.product && record.product.currentVersion !== record.readVersions.product) {
    throw new Error(`Couldn’t read ${record.product.fileName}. Try again.`)
  }
}

/** Reads the text of DESIGN.md from the repository, unless somebody has uploaded a version by hand: that one counts then. */
export async function readDescription(record: Stage04Memory): Promise<void> {
  const artifact = record.artifacts[DESCRIPTION]
  const wasUploadedByHand = artifact?.producedByRunId === null
  const text =
    wasUploadedByHand || !record.checkout
      ? null
      : await readStageFile(targetOf(record), DESIGN_MD).catch(() => null)

  // Then the service has the same text, which needn't be downloaded.
  const isUploaded = Boolean(text) && digestOf(text!) === artifact?.checksum
  if (isUploaded) {
    record.savedDescription = text
  } else if (artifact) {
    const uploaded = await getArtifactContent(artifact.id)
    if (uploaded.ok && uploaded.data) record.savedDescription = uploaded.data
  }
  record.description = text || record.savedDescription || record.description
}
