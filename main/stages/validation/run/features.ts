// Reads the features document, which has the requirements of the product.

import { basename } from 'node:path'
import { stageOfKind } from '../../../../common/stage-kinds'
import { featuresDocPaths, readStageFile } from '../../../git'
import { pad2, targetOf } from '../../common/record'
import { readFeaturesDocument } from '../../definition'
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

/** The approved document, or else the one in the repository. Null: there is neither. */
export async function readFeatures(record: Stage09Memory): Promise<FeaturesText | null> {
  const approved = await readFeaturesDocument(record.project)
  if (approved?.text.trim()) {
    const { fileName: name, currentVersion, stageNumber } = approved.document
    const label = `${name} v${currentVersion}`
    return { text: approved.text, name, label, source: `${label} (approved in stage ${pad2(stageNumber)})` }
  }
  // A project without that stage may have the document all the same, under its usual name.
  const stage = stageOfKind(record.project.stages, 'features')
  for (const path of featuresDocPaths(stage ?? { artifactName: '' })) {
    const text = await readStageFile(targetOf(record), path)
    const name = basename(path)
    if (text?.trim()) return { text, name, label: name, source: path }
  }
  return null
}
