// Counts what a release brings: features, phases, migrations, and the scenarios that have passed before it.

import { getShellEnv, run, which } from '../../../core/process'
import { listPhases, path, readPages } from '../../../session'
import { parseProductFeatures, readFeaturesDocument } from '../../definition'
import { latestValidation } from '../../validation'
import type { Stage10Memory } from '../memory'
import type { Stage10View } from '../records'
import { liveRelease, versionOf } from './versions'

const GIT_MS = 20_000
const MIGRATION_FOLDERS = [
  'migrations',
  'db/migrate',
  'db/migrations',
  'prisma/migrations',
  'supabase/migrations',
  'drizzle',
]

/** Never throws: what can't be counted counts as 0. */
export async function readSummary(record: Stage10Memory): Promise<Stage10View['summary']> {
  const [product, phases, migrations, validation] = await Promise.all([
    readFeaturesDocument(record.project).catch(() => null),
    listPhases(record.project.id),
    countMigrations(record).catch(() => 0),
    latestValidation(record.project.id).catch(() => null),
  ])
  return {
    // The document may name features already that come with a later version.
    features: (record.image?.features ?? parseProductFeatures(product?.text ?? '')).length,
    // Tasks from later stages have a phase of their own, which nobody planned.
    phases: phases.ok ? phases.data.filter(({ kind }) => kind !== 'fixes').length : 0,
    migrations,
    scenariosPassed: validation?.passed ?? 0,
  }
}

/** Counts the migrations that the next release has and the live one hasn't. */
async function countMigrations(record: Stage10Memory): Promise<number> {
  const { checkout, image } = record
  if (!checkout || !isCommit(image?.commit)) return 0
  const live = liveRelease(record)
  const since = live?.entry?.plan.sha ?? live?.deployment.commit

  const env = await getShellEnv()
  const args = isCommit(since)
    ? ['diff', '--name-only', '--diff-filter=A', '-z', `${since}..${image.commit}`]
    : ['ls-tree', '-r', '-z', '--name-only', '--full-tree', image.commit]
  const git = (await which('git', env)) ?? 'git'
  const { code, stdout } = await run(git, ['-C', checkout.path, ...args], { env, timeoutMs: GIT_MS })
  return code === 0 ? stdout.split('\0').filter(isMigration).length : 0
}

/** Only such texts may become arguments of git: it could take anything else for an option. */
const isCommit = (text: string | null | undefined): text is string => /^[\da-f]{7,40}$/i.test(text ?? '')

const isMigration = (file: string): boolean =>
  MIGRATION_FOLDERS.some(folder => file.startsWith(`${folder}/`) || file.includes(`/${folder}/`))

// ── The last rollback ────────────────────────────────────────────────────────────────────────────────────────────

/** An entry of the project's history, as the service gives it. */
interface AuditEvent {
  action: string
  target: { id: string } | null
  metadata: { toDeploymentId?: string } | null
  actor: string | null
  at: string
}

/** So far back the last rollback is looked for: 20 pages of 100 events. */
const AUDIT = { limit: '100' }
const AUDIT_PAGES = 20

/** Null: nobody has ever gone back, or it can't be read. */
export async function readLastRollback(record: Stage10Memory): Promise<Stage10View['lastRollback']> {
  const events = await readPages<AuditEvent>(path`/projects/${record.project.id}/audit`, AUDIT, {
    maxPages: AUDIT_PAGES,
  })
  const last = events.ok && events.data.find(({ action }) => action === 'deployment_rolled_back')
  if (!last) return null

  const versionById = (id: string | undefined) => {
    const deployment = record.deployments.find(each => each.id === id)
    return deployment && versionOf(record, deployment)
  }
  const version = versionById(last.target?.id) ?? versionById(last.metadata?.toDeploymentId) ?? '—'
  return { version, by: last.actor, at: last.at }
}
