// The user says which of their uncommitted files belong to the product.

import { answerForFiles, currentCode } from '../../../git'
import type { Run } from '../../../session/records'
import { newestRun, targetOf } from '../../common/record'
import { refusedNow } from '../../common/work'
import { checkedCode, noteCode } from '../gate'
import type { Stage07Memory } from '../memory'
import { outdatedChecks } from '../run/close'
import { log, store } from '../store'
import { type Answer, refuse, runAgain } from './control'

/** Those that the user has picked before, and not only the application for them. */
export const pickedBefore = ({ usersFiles }: Pick<Stage07Memory, 'usersFiles'>): string[] =>
  usersFiles.flatMap(({ path, belongs, asks }) => (belongs && !asks ? path : []))

/** Keeps the answer, and runs the checks again that haven't seen the product with just these files. */
export const pickFiles = (projectId: string, paths: readonly string[]): Answer =>
  store.use(projectId, async record => {
    const refused = refusedNow(record, 'Wait for the checks and fixes to finish.') ?? refuse(record)
    if (refused) return refused
    const run = newestRun(record)
    if (record.checkout && run) await keepPicked(record, run, Array.isArray(paths) ? paths : [])
    const outdated = outdatedChecks(record)
    return outdated.length ? runAgain(record, outdated) : store.reply(record)
  })

/**
 * Keeps which of the user's files belong to the product. With other files, the code has another digest, though nothing
 * in the folder has changed. So the log says that results for the earlier digest hold for the new one. Only checks that
 * have left out the user's other files (`isOfProduct`) have to run again.
 */
export async function keepPicked(record: Stage07Memory, run: Run, paths: readonly string[]): Promise<void> {
  const { checkout, usersFiles } = record
  if (!checkout) return
  const from = checkedCode(record)
  const before = await currentCode(targetOf(record))
  // A file that nobody was asked for, and that stays as it was, gets no answer: the user has said nothing of it.
  const answered = usersFiles.filter(({ path, belongs, asks }) => asks || belongs !== paths.includes(path))
  await answerForFiles(checkout, Object.fromEntries(answered.map(({ path }) => [path, paths.includes(path)])))
  const current = await currentCode(targetOf(record))
  noteCode(record, current)
  if (from && before.code === from && current.code && current.code !== from) {
    log(record, run, { type: 'chosen', from, to: current.code })
  }
}
