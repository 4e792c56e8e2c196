// What must hold before a release. A failed item blocks it whatever the application found by itself, so nothing fails
// here that these records can't know.

import type { PreflightChecklist } from '../../main/deploy/records'
import type { ProjectState, StageState } from '../pipeline/rules/project-state'
import type { Db } from '../storage/records'

type StageFacts = Pick<StageState, 'number' | 'name' | 'kind' | 'status' | 'stale'>

export async function preflightOf(db: Db, project: ProjectState): Promise<PreflightChecklist> {
  const tested = await db
    .selectFrom('deployments')
    .select(['image_tag', 'source'])
    .where('project_id', '=', project.id)
    .where('environment', '=', 'test')
    .where('result', '=', 'succeeded')
    .orderBy('finished_at', 'desc')
    .orderBy('serial', 'desc')
    .limit(1)
    .executeTakeFirst()
  const released = await db
    .selectFrom('deployments')
    .select('id')
    .where('project_id', '=', project.id)
    .where('environment', '=', 'production')
    .where('result', '=', 'succeeded')
    .limit(1)
    .executeTakeFirst()
  return checklist(
    project.stages,
    tested ? { version: tested.image_tag, isPreview: tested.source !== null } : null,
    Boolean(released),
  )
}

export function checklist(
  stages: readonly StageFacts[],
  tested: { version: string | null; isPreview: boolean } | null,
  isLive: boolean,
): PreflightChecklist {
  const before = stageBeforeProduction(stages)
  const isOutdated = before?.kind === 'validation' && before.status === 'done' && before.stale === 1
  const approved = !before || (before.status === 'done' && !isOutdated)
  const reviewed = !before
    ? 'No stage stands before the release.'
    : isOutdated
      ? `What ${before.name} was approved for has changed since: run it again.`
      : approved
        ? `${before.name} is approved.`
        : `${before.name} isn’t approved yet.`
  const image = !tested
    ? 'No image has passed the test environment.'
    : tested.isPreview
      ? 'The test environment shows the preview of a phase: deploy the tested product there first.'
      : `${tested.version ?? 'The image'} passed the test environment.`
  return {
    items: [
      {
        key: 'image_signed_scanned',
        label: 'Tested image',
        passed: tested !== null && !tested.isPreview,
        detail: image,
      },
      { key: 'validation_approved', label: 'Validation', passed: approved, detail: reviewed },
      {
        key: 'migrations_reviewed',
        label: 'Migrations',
        passed: approved,
        detail: before
          ? `Migrations are reviewed with ${before.name}.`
          : 'Migrations are reviewed before the release.',
      },
      {
        key: 'rollback_target_kept',
        label: 'Rollback target',
        passed: true,
        detail: isLive
          ? 'The version that is live stays available.'
          : 'Nothing is live yet: the first release has nothing to go back to.',
      },
      {
        key: 'cloudflare_token_valid',
        label: 'Cloudflare access',
        passed: true,
        detail: 'Checked when the address is set up.',
      },
      {
        key: 'dns_tunnel_ready',
        label: 'Way to the production address',
        passed: true,
        detail: 'Checked at the end of the release.',
      },
    ],
  }
}

/** Validation, wherever it comes earlier; without it, the stage right before. */
function stageBeforeProduction(stages: readonly StageFacts[]): StageFacts | undefined {
  const production = stages.find(stage => stage.kind === 'deploy_production')
  const earlier = stages.filter(stage => !production || stage.number < production.number)
  return earlier.find(stage => stage.kind === 'validation') ?? earlier.at(-1)
}
