// What the stages have made, version by version. The contents themselves lie in files: see storage/contents.ts.

import type { Artifact, ArtifactVersion, ArtifactVersionRef } from '../../main/session/records'
import type { Caller } from '../http/caller'
import { notFound } from '../http/refusal'
import type { Db, Tx } from '../storage/records'
import { shownStage } from './history'

const withVersion = (db: Db) =>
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

export async function artifactsOf(db: Db, projectId: string): Promise<Artifact[]> {
  const artifacts = await withVersion(db)
    .where('artifacts.project_id', '=', projectId)
    .orderBy('artifacts.stage_number')
    .orderBy('artifacts.created_at')
    .orderBy('artifacts.id')
    .execute()
  return artifacts.map(artifact => ({ ...artifact, stageNumber: shownStage(artifact.stageNumber) }))
}

export async function artifactFor(db: Db, caller: Caller, id: string): Promise<Artifact> {
  const artifact = await withVersion(db)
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
  const found = await db
    .selectFrom('artifact_versions')
    .selectAll()
    .where('artifact_id', '=', artifactId)
    .where('version', '=', version)
    .executeTakeFirst()
  if (!found) throw notFound('version')
  return found
}

/** Versions of other projects' artifacts are left alone. */
export async function approveVersions(
  tx: Tx,
  projectId: string,
  versions: readonly ArtifactVersionRef[],
  at: string,
): Promise<void> {
  for (const { artifactId, version } of versions) {
    const mine = await tx
      .selectFrom('artifacts')
      .select('current_version')
      .where('id', '=', artifactId)
      .where('project_id', '=', projectId)
      .executeTakeFirst()
    if (!mine) continue
    await tx
      .updateTable('artifact_versions')
      .set({ approval: 'approved' })
      .where('artifact_id', '=', artifactId)
      .where('version', '=', version)
      .execute()
    if (mine.current_version !== version) continue
    await tx
      .updateTable('artifacts')
      .set({ approval: 'approved', approved_at: at })
      .where('id', '=', artifactId)
      .execute()
  }
}
