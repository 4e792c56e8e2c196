/** The rows of this screen, whose build phases are known in full. */
import type { PhaseView } from '../../../main/stages/build/phases/records'
import type { ArtifactGroup, ArtifactRow } from '../../projects/pipeline/artifacts/rows'

export type ProjectRow = ArtifactRow<PhaseView>
export type FileRow = Extract<ProjectRow, { kind: 'file' }>
export type PullRow = Extract<ProjectRow, { kind: 'pull' }>
export type ProjectGroup = ArtifactGroup<PhaseView>
