// A run's results in a few lines of Markdown, which people copy to post them elsewhere.

import { standingOf } from '../../../../common/finding-rules'
import { pad2 } from '../../common/record'
import type { CheckView } from '../records'
import { counts, duration, type RunResults, shortSha } from './results'

const ICON: Record<ReturnType<typeof standingOf<CheckView['status']>>, string> = {
  passed: '✅',
  needs_review: '⚠️',
  failed: '❌',
  running: '⏳',
  queued: '⏸',
  unchecked: '➖',
}

/** `url` is the commit's page on GitHub. Null: it has none. */
export function shareText({
  projectName,
  stage,
  run,
  commit,
  checks,
  url,
}: RunResults & { url: string | null }): string {
  const { open, dismissed, fixed } = counts(checks)
  const commitPart = commit ? ` — \`${shortSha(commit.sha)}\` on \`${commit.branch}\`` : ''
  return [
    `**${projectName} · ${pad2(stage.number)} ${stage.name} · Run #${run.number}**${commitPart}`,
    '',
    ...checks.map(lineOf),
    '',
    `Findings: ${open} open · ${dismissed} dismissed · ${fixed} fixed`,
    ...(url ? [url] : []),
  ].join('\n')
}

function lineOf(check: CheckView): string {
  const { name, summary, durationMs } = check
  const summaryPart = summary ? ` — ${summary}` : ''
  const durationPart = durationMs ? ` (${duration(durationMs)})` : ''
  return `${ICON[standingOf(check)]} ${name}${summaryPart}${durationPart}`
}
