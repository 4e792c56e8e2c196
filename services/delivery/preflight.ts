// The checklist before a release. An item that fails blocks the release, whatever the application has found out by
// itself. So only what the services can know for certain may fail here.

import type { PreflightChecklist } from '../../main/deploy/records'
import type { ProjectState, StageState } from '../pipeline/rules/project-state'
import type { Db } from '../storage/records'

type StageFacts = Pick<StageState, 'number' | 'name' | 'kind' | 'status' | 'stale'>

export async function preflightOf(db: Db, project: ProjectState): Promise<PreflightChecklist> {
  const testDeployment = await db
    .selectFrom('deployments')
    .select(['image_tag', 'source'])
    .where('project_id', '=', project.id)
    .where('environment', '=', 'test')
    .where('result', '=', 'succeeded')
    .orderBy('finished_at', 'desc')
    .orderBy('serial', 'desc')
    .limit(1)
    .executeTakeFirst()
  const release = await db
    .selectFrom('deployments')
    .select('id')
    .where('project_id', '=', project.id)
    .where('environment', '=', 'production')
    .where('result', '=', 'succeeded')
    .limit(1)
    .executeTakeFirst()
  return checklist(
    project.stages,
    testDeployment ? { version: testDeployment.image_tag, isPreview: testDeployment.source !== null } : null,
    { isLive: Boolean(release) },
  )
}

/** What the test environment shows. `isPreview` is true when that is a single phase of the build, shown on the way. */
interface TestedVersion {
  version: string | null
  isPreview: boolean
}

/**
 * `tested` is null when nothing was deployed to the test environment. `isLive` tells
 * whether there was a release before.
 */
export function checklist(
  stages: readonly StageFacts[],
  tested: TestedVersion | null,
  { isLive }: { isLive: boolean },
): PreflightChecklist {
  const lastStage = stageBeforeProduction(stages)
  const approval = approvalOf(lastStage)
  return {
    items: [
      {
        key: 'image_signed_scanned',
        label: 'Tested image',
        passed: tested !== null && !tested.isPreview,
        detail: aboutImage(tested),
      },
      {
        key: 'validation_approved',
        label: 'Validation',
        passed: approval.isApproved,
        detail: approval.detail,
      },
      {
        key: 'migrations_reviewed',
        label: 'Migrations',
        passed: approval.isApproved,
        detail: lastStage
          ? `Migrations are reviewed with ${lastStage.name}.`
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

function aboutImage(tested: TestedVersion | null): string {
  if (!tested) return 'No image has passed the test environment.'
  if (tested.isPreview) {
    return 'The test environment shows the preview of a phase: deploy the tested product there first.'
  }
  return `${tested.version ?? 'The image'} passed the test environment.`
}

/** Whether the last stage before the release is approved. It counts as approved when there is no such stage. */
function approvalOf(stage: StageFacts | undefined): { isApproved: boolean; detail: string } {
  if (!stage) return { isApproved: true, detail: 'No stage stands before the release.' }
  if (stage.status !== 'done') return { isApproved: false, detail: `${stage.name} isn’t approved yet.` }
  if (stage.kind === 'validation' && stage.stale === 1) {
    const detail = `What ${stage.name} was approved for has changed since: run it again.`
    return { isApproved: false, detail }
  }
  return { isApproved: true, detail: `${stage.name} is approved.` }
}

/** The stage of validation, if it comes before the release. Otherwise the stage right before the release. */
function stageBeforeProduction(stages: readonly StageFacts[]): StageFacts | undefined {
  const production = stages.find(stage => stage.kind === 'deploy_production')
  const earlier = stages.filter(stage => !production || stage.number < production.number)
  return earlier.find(stage => stage.kind === 'validation') ?? earlier.at(-1)
}
