// The features document as it was approved, for the stages that take the scope from it.

import { stageOfKind } from '../../../../common/stage-kinds'
import { getArtifactContent, getArtifacts } from '../../../session'
import type { Artifact, Project } from '../../../session/records'
import { featuresDocument } from './product-document'

/** By this name the document is found in a project whose template has no features stage. */
const USUAL_NAME = 'PRODUCT.md'

/** Null: there is no such document, or it can't be read now. */
export async function readFeaturesDocument({
  id,
  stages,
}: Pick<Project, 'id' | 'stages'>): Promise<{ document: Artifact; text: string } | null> {
  const artifacts = await getArtifacts(id)
  if (!artifacts.ok) return null
  const stage = stageOfKind(stages, 'features')
  const document = stage
    ? featuresDocument(artifacts.data, stage)
    : artifacts.data.find(({ fileName }) => fileName === USUAL_NAME)
  const content = document && (await getArtifactContent(document.id))
  return document && content?.ok ? { document, text: content.data } : null
}
