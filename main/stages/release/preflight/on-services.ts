// The checks that this computer makes before a release through Vercel, or through the repository's own workflow on GitHub Actions. Their keys
// are named after what they are about in a release with Docker. Here `image_signed_scanned` tells whether the tested commit is known, and
// `dns_tunnel_ready` whether the service can be reached in the user's name.

import { stageCalled } from '../../../../common/stage-kinds'
import { OS } from '../../../core/platform'
import { DNS_TARGET } from '../../../deploy/vercel/domains'
import { githubRepo } from '../../../git'
import { hasGrant, hostedServer } from '../../../integrations'
import type { IntegrationRecord } from '../../../integrations/records'
import { call } from '../../../session'
import { repositoryOf } from '../../common/record'
import type { Stage10Memory } from '../memory'
import { vercelProject } from '../record/releasable'
import type { LocalCheck } from '../records'
import { cloudflareItem } from './cloudflare'
import type { Checks } from './on-docker'
import { keptForRollback, keptText } from './rollback'

const passedWith = (detail: string): LocalCheck => ({ passed: true, detail, toolId: null })

const nameOf = ({ config }: Stage10Memory): string => config?.hostname ?? 'The production name'

/** The service builds the version anew for production, so the commit that was tested has to be known. `work` is as "Vercel builds". */
function commitCheck({ image, project }: Stage10Memory, work: string): LocalCheck | null {
  if (!image) return null
  const { commit, version } = image
  if (commit && /^[\da-f]{7,40}$/i.test(commit)) {
    return passedWith(
      `${version} passed the test environment · ${work} commit ${commit.slice(0, 7)} for production`,
    )
  }
  const detail = `Plovin doesn’t know the commit that passed the test environment: deploy to test (${stageCalled(project.stages, 'deploy_test')}) again.`
  return { passed: false, detail, toolId: null }
}

/** Without Cloudflare on the stage, the user looks after the DNS record. `pointed` is the middle of that sentence: "is". */
const cloudflareCheck = async (record: Stage10Memory, pointed: string): Promise<LocalCheck> =>
  record.stage.tools.includes('cloudflare')
    ? cloudflareItem()
    : passedWith(`Cloudflare isn’t on this stage: ${nameOf(record)} ${pointed} up to your DNS`)

export async function vercelChecks(record: Stage10Memory): Promise<Checks> {
  const [cloudflare, isGranted] = await Promise.all([
    cloudflareCheck(record, `→ ${DNS_TARGET} is`),
    hasGrant(hostedServer('vercel')).catch(() => false),
  ])
  const commit = commitCheck(record, 'Vercel builds')
  const vercel = vercelProject(record, record.image?.name)
  const refused = `Plovin isn’t authorized for your Vercel account on ${OS.thisDevice}: authorize it in Integrations → Vercel.`
  return {
    ...(commit && { image_signed_scanned: commit }),
    cloudflare_token_valid: cloudflare,
    dns_tunnel_ready: isGranted
      ? passedWith(`${nameOf(record)} → Vercel (${vercel})`)
      : { passed: false, detail: refused, toolId: 'vercel' },
    ...rollbackOnVercel(record),
  }
}

function rollbackOnVercel(record: Stage10Memory): Checks {
  const keptRelease = keptForRollback(record)
  if (!keptRelease?.entry) return {}
  const { called, upcoming, entry } = keptRelease
  const { deploymentId, url } = entry.plan.vercel ?? {}
  if (!deploymentId) {
    const detail = `${called} was released with Docker: its image stays on the Docker host (roll back to it with Docker on the stage)`
    return { rollback_target_kept: passedWith(detail) }
  }
  const detail = upcoming
    ? `${called} is live: Vercel keeps its deployment for a rollback after the switch`
    : `${called} kept on Vercel (${url || deploymentId}) until ${keptText(record, keptRelease)}`
  return { rollback_target_kept: passedWith(detail) }
}

export async function actionsChecks(record: Stage10Memory): Promise<Checks> {
  const [cloudflare, integrations] = await Promise.all([
    cloudflareCheck(record, 'is'),
    call<IntegrationRecord[]>('GET', '/integrations'),
  ])
  const commit = commitCheck(record, 'GitHub Actions runs')
  const keptRelease = keptForRollback(record)
  return {
    ...(commit && { image_signed_scanned: commit }),
    cloudflare_token_valid: cloudflare,
    dns_tunnel_ready: repositoryCheck(record, integrations.ok ? integrations.data : []),
    ...(keptRelease?.entry && {
      rollback_target_kept: passedWith(
        `${keptRelease.called} stays as a GitHub Actions (or earlier) release for a rollback`,
      ),
    }),
  }
}

function repositoryCheck(record: Stage10Memory, integrations: readonly IntegrationRecord[]): LocalCheck {
  const toolId = 'github_actions'
  const isConnected = integrations.some(
    one => ['github_actions', 'github'].includes(one.toolId) && one.status === 'connected',
  )
  if (!isConnected) {
    const detail = `GitHub Actions isn’t connected on ${OS.thisDevice}: connect it in Integrations → GitHub Actions.`
    return { passed: false, detail, toolId }
  }
  const repository = githubRepo(repositoryOf(record.project))
  return repository
    ? passedWith(`${nameOf(record)} → GitHub Actions (${repository})`)
    : { passed: false, detail: 'This project needs a GitHub repository.', toolId }
}
