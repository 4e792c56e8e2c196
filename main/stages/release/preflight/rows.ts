// The checklist that is shown before a release. It has the pipeline service's items, each with what this computer has found out about it,
// and below them the checks that only this computer makes.

import { plural } from '../../../../common/amounts'
import { stageOfKind } from '../../../../common/stage-kinds'
import type { PreflightChecklist, PreflightKey } from '../../../deploy/records'
import { isStageDone } from '../../../pipeline'
import { stageRoute } from '../../common/deploying/deployments'
import { pad2 } from '../../common/record'
import type { Stage10Memory } from '../memory'
import type { OwnCheckKey, PreflightRow } from '../records'
import { isAgreed } from './agreed'

type Item = PreflightChecklist['items'][number]

/** Items that ask for a validation stage, which not every template has. */
const NEED_VALIDATION: readonly PreflightKey[] = ['validation_approved', 'migrations_reviewed']

/** The tool that leads visitors to the release, by route. */
const ROUTE_TOOLS = { docker: 'nginx_proxy_manager', vercel: 'vercel', github_actions: 'github_actions' }

/** The service's items that this computer checks as well. */
const CHECKED_HERE: readonly PreflightKey[] = [
  'image_signed_scanned',
  'cloudflare_token_valid',
  'dns_tunnel_ready',
]

const NO_TEST_STAGE =
  'No stage of this project deploys to a test environment: switch to a template that does, on the pipeline’s page.'

const CHECKING = 'Checking…'

type Row = Omit<PreflightRow, 'stageNumber' | 'asks'>

const OWN_LABELS: Record<OwnCheckKey, string> = {
  address_free: 'Production address',
  as_tested: 'Setup compared with the test',
  other_services: 'Services that the app needs',
  stored_data: 'Stored data',
  served_throughout: 'Visitors during the switch',
  untested_code: 'Tests of the code',
}

/** The rows of the checks that only this computer makes, for what they have found. */
function ownItems(record: Stage10Memory): PreflightRow[] {
  return (Object.keys(OWN_LABELS) as OwnCheckKey[]).flatMap(key => {
    const check = record.local[key]
    if (!check) return []
    const { detail, advice, toolId, asks = null } = check
    const passed = check.passed || (asks !== null && isAgreed(record, asks))
    const testing = key === 'untested_code' ? stageOfKind(record.project.stages, 'testing') : null
    const stageNumber = passed ? null : (testing?.number ?? null)
    const row = { key, label: OWN_LABELS[key], passed, toolId, source: 'plovin' as const, stageNumber }
    // These checks only have a row when something is wrong. So one that passes was confirmed by somebody.
    if (passed) return { ...row, detail: `Confirmed: ${detail}`, asks: null }
    return { ...row, detail: [detail, advice].filter(Boolean).join(' '), asks }
  })
}

export function preflightItems(record: Stage10Memory): PreflightRow[] {
  if (!record.checklist) return []
  const hasValidation = record.upstream?.kind === 'validation'
  const rows = record.checklist.items.map(item => {
    const row =
      !hasValidation && NEED_VALIDATION.includes(item.key)
        ? rowWithoutValidation(record, item)
        : rowOf(record, item)
    return { ...row, stageNumber: mendedIn(record, row), asks: null }
  })
  return [...rows, ...ownItems(record)]
}

/** The stage in which a failed row can be mended. Null: it is mended on its tool's page, or nowhere. */
function mendedIn({ project, upstream }: Stage10Memory, { key, passed, toolId }: Row): number | null {
  if (passed !== false || toolId) return null
  if (key === 'validation_approved') return upstream?.number ?? null
  return key === 'image_signed_scanned' ? (stageOfKind(project.stages, 'deploy_test')?.number ?? null) : null
}

/** The row for an item of the service. What this computer has found out comes before the service's own words. */
function rowOf(record: Stage10Memory, { key, label, passed, detail }: Item): Row {
  const row = { key, label, toolId: null }
  if (!passed) {
    const lacksTestStage =
      key === 'image_signed_scanned' && !stageOfKind(record.project.stages, 'deploy_test')
    return {
      ...row,
      passed,
      detail: lacksTestStage ? NO_TEST_STAGE : detail,
      toolId: toolOf(record, key),
      source: 'api',
    }
  }
  const local = record.local[key]
  if (local && !local.passed) {
    return { ...row, ...local, toolId: local.toolId ?? null, source: 'plovin' }
  }
  // The service has only looked into its records. Until this computer has checked it, nobody knows.
  if (!local && CHECKED_HERE.includes(key) && record.checking) {
    return { ...row, passed: null, detail: CHECKING, source: 'plovin' }
  }
  const ownText = key === 'validation_approved' ? approvedText(record) : migrationsText(record, key)
  return { ...row, passed, detail: ownText ?? local?.detail ?? detail, source: local ? 'plovin' : 'api' }
}

function toolOf(record: Stage10Memory, key: PreflightKey): string | null {
  if (key === 'cloudflare_token_valid') return 'cloudflare'
  return key === 'dns_tunnel_ready' ? ROUTE_TOOLS[stageRoute(record)] : null
}

function approvedText({ upstream }: Stage10Memory): string {
  const at = upstream?.gate.approvedAt
  const time = at ? ` · ${new Date(at).toISOString().slice(11, 16)} UTC` : ''
  return `Validation-report.md approved${time}`
}

function migrationsText({ summary, upstream }: Stage10Memory, key: PreflightKey): string | null {
  if (key !== 'migrations_reviewed') return null
  const { migrations } = summary
  if (!migrations) return 'No migrations in this release'
  return `${plural(migrations, 'migration')} in this release, validated in stage ${pad2(upstream?.number ?? 9)}`
}

/** The row for an item that asks for a validation, in a project without such a stage: the stage right before counts instead. */
function rowWithoutValidation({ upstream, summary }: Stage10Memory, { key, label }: Item): Row {
  const passed = !upstream || isStageDone(upstream)
  const stageText = upstream ? `stage ${pad2(upstream.number)}` : 'the test environment'
  return { key, label, passed, detail: detail(), toolId: null, source: 'plovin' }

  function detail(): string {
    if (!passed) return `Approve ${stageText} (${upstream?.name}) first.`
    const { migrations } = summary
    if (key === 'migrations_reviewed') {
      return migrations
        ? `${plural(migrations, 'migration')} in this release, tested in ${stageText} (no validation stage)`
        : 'No migrations in this release'
    }
    return upstream
      ? `Stage ${pad2(upstream.number)} (${upstream.name}) passed · no validation stage in this template`
      : 'No validation stage in this template'
  }
}
