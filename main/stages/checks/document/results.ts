// How the results of a run are counted and worded for who reads them outside the application.

import { pad2 } from '../../../../common/texts'
import type { Run, Stage } from '../../../session/records'
import type { Resolution } from '../../common/records'
import type { CheckView, Commit } from '../records'

export interface RunResults {
  projectName: string
  stage: Pick<Stage, 'number' | 'name'>
  run: Pick<Run, 'number'>
  commit: Commit | null
  /** All checks of the run, in the order in which they are shown. */
  checks: readonly CheckView[]
}

/** Counts the findings of all checks by what became of them. */
export function counts(checks: readonly CheckView[]): Record<Resolution, number> {
  const findings = checks.flatMap(check => check.findings)
  const countOf = (resolution: Resolution) =>
    findings.filter(finding => finding.resolution === resolution).length
  return { open: countOf('open'), dismissed: countOf('dismissed'), fixed: countOf('fixed') }
}

/** "<1 s", "59 s", "62m 05s" */
export function duration(ms: number | null): string {
  if (ms === null) return '—'
  if (ms < 1000) return '<1 s'
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds} s`
  return `${Math.floor(seconds / 60)}m ${pad2(seconds % 60)}s`
}

export const shortSha = (sha: string): string => sha.slice(0, 7)
