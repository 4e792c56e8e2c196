// The features document: what the product was to do, as it was approved.

import { basename } from 'node:path'
import { featuresDocPaths, readStageFile } from '../../../git'
import { getArtifactContent, getArtifacts, stageOfKind } from '../../../session'
import { pad2, targetOf } from '../../common/record'
import { featuresDocument } from '../../definition'
import type { Stage09Memory } from '../memory'

export interface FeaturesText {
  text: string
  /** "PRODUCT.md" */
  name: string
  /** "PRODUCT.md v3" */
  label: string
  /** "PRODUCT.md v3 (approved in stage 02)" */
  source: string
}

/** Without an approved one, the repository's. A link that leads out of it is none. */
export async function readFeatures(r: Stage09Memory): Promise<FeaturesText | null> {
  const stage = stageOfKind(r.project.stages, 'features')
  const artifacts = await getArtifacts(r.project.id)
  const listed = artifacts.ok ? artifacts.data : []
  const document = stage
    ? featuresDocument(listed, stage)
    : listed.find(({ fileName }) => fileName === 'PRODUCT.md')
  const content = document && (await getArtifactContent(document.id))
  if (content?.ok && content.data.trim()) {
    const { fileName: name, currentVersion, stageNumber } = document!
    const label = `${name} v${currentVersion}`
    return { text: content.data, name, label, source: `${label} (approved in stage ${pad2(stageNumber)})` }
  }
  for (const path of featuresDocPaths(stage ?? { artifactName: '' })) {
    const text = await readStageFile(targetOf(r), path)
    const name = basename(path)
    if (text?.trim()) return { text, name, label: name, source: path }
  }
  return null
}
