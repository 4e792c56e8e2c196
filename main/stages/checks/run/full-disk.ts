// Recognises a check that has failed because a disk of this computer is full: no agent can mend that in the code.

import { statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { OS } from '../../../core/platform'
import { setupFinding } from '../findings/finding'
import type { CheckOutcome, OutputLine } from '../records'

/** Linux also says so when too many files are watched. Therefore the disk itself is asked as well. */
const SAYS_FULL = /\bENOSPC\b|no space left on device|not enough space on the disk/i
/** With less than this free, in bytes, a disk counts as full. What a program couldn't finish may be gone from it again. */
const LEAST_FREE = 16 * 2 ** 20

/** `root` is the checkout's path, and `lines` are what the check has printed. */
export async function withFullDisk(
  outcome: CheckOutcome,
  root: string,
  lines: readonly OutputLine[],
): Promise<CheckOutcome> {
  const saysFull = outcome.status !== 'passed' && lines.some(({ text }) => SAYS_FULL.test(text))
  if (!saysFull || !((await isFull(root)) || (await isFull(tmpdir())))) return outcome
  const summary = `The disk is full on ${OS.thisDevice}`
  return {
    ...outcome,
    hasLooked: false,
    status: 'failed',
    summary,
    findings: [setupFinding('disk', summary, 'Make room on it, then run the check again.')],
  }
}

async function isFull(folder: string): Promise<boolean> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize < LEAST_FREE
}
