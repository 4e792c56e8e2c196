/** The rows of this screen. Those of pull requests have all that is known of their build phase. */
import type { PhaseView } from '../../../main/stages/build/phases/records'
import type { ArtifactGroup, ArtifactRow } from '../../projects/pipeline/artifacts/rows'

export type ProjectRow = ArtifactRow<PhaseView>
export type FileRow = Extract<ProjectRow, { kind: 'file' }>
export type PullRow = Extract<ProjectRow, { kind: 'pull' }>
export type ProjectGroup = ArtifactGroup<PhaseView>
