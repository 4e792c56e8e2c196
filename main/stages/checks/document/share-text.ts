// What a run found in a few lines, to be posted where others read it.

import { isResolved } from '../../../../common/finding-rules'
import { pad2 } from '../../common/record'
import type { CheckView } from '../records'
import { counts, duration, type RunResults, shortSha } from './results'

const ICON: Record<CheckView['status'], string> = {
  passed: '✅',
  needs_review: '⚠️',
  failed: '❌',
  running: '⏳',
  queued: '⏸',
}

/** `url` is the commit's page on GitHub. */
export function shareText({
  projectName,
  stage,
  run,
  commit,
  checks,
  url,
}: RunResults & { url: string | null }): string {
  const { open, dismissed, fixed } = counts(checks)
  const at = commit ? ` — \`${shortSha(commit.sha)}\` on \`${commit.branch}\`` : ''
  return [
    `**${projectName} · ${pad2(stage.number)} ${stage.name} · Run #${run.number}**${at}`,
    '',
    ...checks.map(lineOf),
    '',
    `Findings: ${open} open · ${dismissed} dismissed · ${fixed} fixed`,
    ...(url ? [url] : []),
  ].join('\n')
}

function lineOf(check: CheckView): string {
  const { status, name, summary, durationMs } = check
  const icon = isResolved(check) ? ICON.passed : ICON[status]
  return `${icon} ${name}${summary ? ` — ${summary}` : ''}${durationMs ? ` (${duration(durationMs)})` : ''}`
}
