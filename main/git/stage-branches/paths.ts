// Knows which files of the repository belong to which stage.

import { type KindsThatMake, kindOf } from '../../../common/stage-kinds'
import type { Stage, StageKind } from '../../session/records'
import type { CheckoutHandle } from '../commands/git'
import { existingPaths } from '../exists'
import type { StageTarget } from './records'

const SPECS = '.vask/specs'
const DEFAULT_FEATURES_DOC = 'PRODUCT.md'
const MARKDOWN_FILE = /^\w[\w .-]*\.md$/i

/**
 * The documents of each kind of stage. A folder stands for everything that agents have written below it. A file counts whoever
 * has written it: people draw in the design themselves.
 */
const STAGE_PATHS: Partial<Record<StageKind, readonly string[]>> = {
  premise: [`${SPECS}/brainstorm.md`, `${SPECS}/SPEC.md`],
  features: [`${SPECS}/features.json`],
  visual_identity: ['.vask/identity'],
  screen_flow: ['.vask/design', '.vask/design/design.pen', `${SPECS}/DESIGN.md`],
  phase_breakdown: [`${SPECS}/build-plan.json`, `${SPECS}/Build-plan.md`],
} satisfies Record<KindsThatMake<'documents'>, readonly string[]>

/** Where the stage's documents are. Empty: it writes none. */
export async function pathsOf(
  { dir }: Pick<CheckoutHandle, 'dir'>,
  stage: Pick<Stage, 'number' | 'kind' | 'artifactName'>,
): Promise<string[]> {
  const kind = kindOf(stage)
  const paths = [...((kind && STAGE_PATHS[kind]) ?? [])]
  if (kind !== 'features') return paths
  return [...paths, ...(await existingPaths(dir, featuresDocPaths(stage)))]
}

/** What a stage commits: only its documents, if it writes any, else everything but the documents of all stages. */
export async function scopeOf(
  handle: Pick<CheckoutHandle, 'dir'>,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
): Promise<{ paths?: string[]; leaveOut?: string[] }> {
  const documents = await pathsOf(handle, stage)
  if (documents.length) return { paths: documents }
  const features = project.stages.filter(other => kindOf(other) === 'features')
  return { leaveOut: [...Object.values(STAGE_PATHS).flat(), ...features.flatMap(featuresDocPaths)] }
}

/** The file name of the features document, which the pipeline's template may choose. */
export function featuresDocName({ artifactName }: Pick<Stage, 'artifactName'>): string {
  const name = artifactName?.trim() ?? ''
  return MARKDOWN_FILE.test(name) && !name.includes('..') ? name : DEFAULT_FEATURES_DOC
}

/** Where the features document may be: the template may have changed its name since it was written. */
export const featuresDocPaths = (stage: Pick<Stage, 'artifactName'>): string[] => [
  ...new Set([featuresDocName(stage), DEFAULT_FEATURES_DOC].map(name => `${SPECS}/${name}`)),
]
