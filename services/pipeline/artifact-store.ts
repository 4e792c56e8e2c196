// Reads the artifacts, which are the files that stages have made, and their versions. The contents themselves are
// elsewhere: see storage/contents.ts.

import type { Artifact, ArtifactVersion, ArtifactVersionRef } from '../../main/session/records'
import type { Caller } from '../http/caller'
import { notFound } from '../http/refusal'
import type { Db, Tx } from '../storage/records'
import { shownStage } from './history'

const artifactsWithVersion = (db: Db) =>
  db
    .selectFrom('artifacts')
    .innerJoin('artifact_versions as current', join =>
      join
        .onRef('current.artifact_id', '=', 'artifacts.id')
        .onRef('current.version', '=', 'artifacts.current_version'),
    )
    .select(['artifacts.id', 'artifacts.project_id as projectId', 'artifacts.stage_number as stageNumber'])
    .select(['artifacts.file_name as fileName', 'artifacts.content_type as contentType'])
    .select(['artifacts.current_version as currentVersion', 'current.checksum'])
    .select(['current.size_bytes as sizeBytes', 'artifacts.approval', 'artifacts.approved_at as approvedAt'])
    .select(['current.produced_by_run_id as producedByRunId', 'artifacts.updated_at as updatedAt'])

/** All artifacts of a project. Those of stages that were dropped from it have the stage number 0. */
export async function artifactsOf(db: Db, projectId: string): Promise<Artifact[]> {
  const artifacts = await artifactsWithVersion(db)
    .where('artifacts.project_id', '=', projectId)
    .orderBy('artifacts.stage_number')
    .orderBy('artifacts.created_at')
    .orderBy('artifacts.id')
    .execute()
  return artifacts.map(artifact => ({ ...artifact, stageNumber: shownStage(artifact.stageNumber) }))
}

export async function artifactFor(db: Db, caller: Caller, id: string): Promise<Artifact> {
  const artifact = await artifactsWithVersion(db)
    .innerJoin('projects', 'projects.id', 'artifacts.project_id')
    .where('artifacts.id', '=', id)
    .where('projects.workspace_id', '=', caller.workspaceId)
    .where('projects.deleted_at', 'is', null)
    .executeTakeFirst()
  if (!artifact) throw notFound('artifact')
  return artifact
}

export const versionsOf = (db: Db, artifactId: string): Promise<ArtifactVersion[]> =>
  db
    .selectFrom('artifact_versions')
    .select(['version', 'note', 'produced_by_run_id as producedByRunId', 'approval'])
    .select(['size_bytes as sizeBytes', 'created_at as createdAt'])
    .where('artifact_id', '=', artifactId)
    .orderBy('version', 'desc')
    .execute()

export async function versionOf(db: Db, artifactId: string, version: number) {
  const row = await db
    .selectFrom('artifact_versions')
    .selectAll()
    .where('artifact_id', '=', artifactId)
    .where('version', '=', version)
    .executeTakeFirst()
  if (!row) throw notFound('version')
  return row
}

/**
 * Marks versions as approved, and their artifacts where the version is the newest. Those
 * of other projects are passed over.
 */
export async function approveVersions(
  tx: Tx,
  projectId: string,
  versions: readonly ArtifactVersionRef[],
  approvedAt: string,
): Promise<void> {
  for (const { artifactId, version } of versions) {
    const artifact = await tx
      .selectFrom('artifacts')
      .select('current_version')
      .where('id', '=', artifactId)
      .where('project_id', '=', projectId)
      .executeTakeFirst()
    if (!artifact) continue

    await tx
      .updateTable('artifact_versions')
      .set({ approval: 'approved' })
      .where('artifact_id', '=', artifactId)
      .where('version', '=', version)
      .execute()
    if (artifact.current_version !== version) continue
    await tx
      .updateTable('artifacts')
      .set({ approval: 'approved', approved_at: approvedAt })
      .where('id', '=', artifactId)
      .execute()
  }
}
