// What people can look at beside the stage's screen itself: the output of a check, the text to share, files in the file manager.

import { join, normalize } from 'node:path'
import { OS } from '../../../core/platform'
import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import { getRunLogsWhere } from '../../../session'
import type { Run } from '../../../session/records'
import { terminalIn } from '../../common/log'
import { newestRun } from '../../common/record'
import { no } from '../../common/work'
import { shareText } from '../document/share-text'
import type { OutputLine } from '../records'
import { rowOf } from '../rows'
import { store } from '../store'
import { commitPage, viewCheck } from '../view'

const FIX_KEY = /^fix:[\w-]+$/

/** What a check's last attempt has printed, or a fix. `key` is "lint" or "fix:fnd_1". */
export const checkLog = (projectId: string, key: string): Promise<Result<OutputLine[]>> =>
  store.use(projectId, async record => {
    if (record.live?.key === key) return ok(record.live.lines)
    if (FIX_KEY.test(key)) {
      // The fix may have been made in an earlier run.
      for (const run of record.runs.toReversed()) {
        const lines = await readTerminal(run, key)
        if (lines.ok && lines.data.length) return lines
      }
      return ok([])
    }

    const row = rowOf(record, key)
    const run = newestRun(record)
    if (!row || !run || row.lines.length || !row.attempt) return ok(row?.lines ?? [])
    const { attempt } = row
    const lines = await readTerminal(run, `check:${key}:${attempt}`)
    // The lines are only kept when no more can come: the check may be running on another computer.
    const isOver = row.status !== 'running' && row.attempt === attempt
    if (lines.ok && isOver && !row.lines.length) row.lines = lines.data
    return lines
  })

async function readTerminal({ id }: Run, key: string): Promise<Result<OutputLine[]>> {
  const chunks = await getRunLogsWhere(id, { stream: 'stdout', toolInvocationId: key })
  if (!chunks.ok) return fail('read_failed', chunks.error.message)
  return ok(chunks.data.flatMap(({ text }) => terminalIn<OutputLine>(text)))
}

/** Copies the run's results to the clipboard, and answers the text. */
export const share = (projectId: string): Promise<Result<string>> =>
  store.use(projectId, async record => {
    const { project, stage, commit } = record
    const run = newestRun(record)
    if (!run) return no('There is no run to share yet.')
    const text = shareText({
      projectName: project.name,
      stage,
      run,
      commit,
      url: commitPage(record),
      checks: record.checks.map(row => viewCheck(record, row)),
    })
    await shell().system.copyText(text)
    return ok(text)
  })

/** Shows a file of the checkout in the system's file manager. */
export const reveal = (projectId: string, path: string): Promise<Result<null>> =>
  store.use(projectId, async ({ checkout }) => {
    if (!checkout || typeof path !== 'string') {
      return fail('not_found', `There is no checkout on ${OS.thisDevice}.`)
    }
    const relativePath = normalize(path).replace(/^[\\/]+/, '')
    if (relativePath.startsWith('..')) return fail('invalid_path', 'That path is outside the checkout.')
    await shell().system.reveal(join(checkout.path, relativePath))
    return ok(null)
  })
