// Files that the user has changed and never committed. They stay in the folder, unless the user says that they belong to the
// product: an agent may have built on one.

import type { UsersFile } from '../../../../common/own-work'
import { someOf } from '../../../../common/texts'
import { getShellEnv } from '../../../core/process'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { answerForFiles, commitPhase, hold, usersFiles as usersFilesIn } from '../../../git'
import { stageEnv } from '../../../session'
import { newestRun, pad2 } from '../../common/record'
import { exclusive, no, refusedNow } from '../../common/work'
import { leakReason, leaksIn } from '../agent/leaks'
import { returnDrive } from '../drives'
import type { Stage06Memory } from '../phases/memory'
import { currentRow, stagePhase } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { store } from '../phases/store'
import { phaseTarget } from '../pull-request/open'
import { outdateReport, recordCommit } from '../turns/commit'
import type { StageAnswer } from './control'

/**
 * Answers an empty list when there is no checkout, since there is no folder to look in. An error
 * thrown while reading the folder becomes a `git_failed` answer instead of a rejected promise. The
 * lookup is told the current phase's branch, which is undefined when no phase is current, and
 * whether findings are being mended by hand.
 */
export const usersFiles = (projectId: string): Promise<Result<UsersFile[]>> =>
  store.use(projectId, async record => {
    const mendsByHand = stagePhase(record) === 'returned'
    const branch = currentRow(record)?.branch
    try {
      return ok(record.checkout ? await usersFilesIn(record.checkout, { mendsByHand, branch }) : [])
    } catch (error) {
      return fail('git_failed', messageOf(error))
    }
  })

/** After findings were mended by hand, the round goes on with these files. Else they are committed to the phase under review. */
export const takeFiles = (projectId: string, paths: readonly string[]): StageAnswer =>
  store.use(projectId, async record => {
    const refused = refusedNow(record, 'The coding agent is working on this stage.')
    if (refused) return refused
    // The type isn't checked at run time, so what isn't a string is dropped: `['a.ts', 3]` becomes
    // `['a.ts']`, and anything but an array becomes an empty list.
    const files = Array.isArray(paths) ? paths.filter(path => typeof path === 'string') : []
    // Has to come before the check for an empty list: a returned stage goes on with its round even
    // when the user takes none of the files.
    if (stagePhase(record) === 'returned') return returnDrive(record, { takes: files })
    const row = currentRow(record)
    if (!row || !files.length) return no('There is no phase that these files could belong to.')
    return exclusive(store, record, () => addToPhase(record, row, files), {
      since: new Date().toISOString(),
      activity: 'Committing your files…',
      phase: row.api.number,
      task: null,
      planning: false,
    })
  })

/** Takes files out of the phase under review that an agent's commit has taken along. They stay in the folder. */
export const leaveOutFiles = (projectId: string, paths: readonly string[]): StageAnswer =>
  store.use(projectId, async record => {
    const refused = refusedNow(record, 'The coding agent is working on this stage.')
    if (refused) return refused
    const row = currentRow(record)
    // Only paths that the record's own commits list can be left out, whatever the caller names.
    // With commits of `a.ts` and `c.ts`, a request for `a.ts` and `b.ts` leaves just `a.ts`.
    const files = record.ownCommits.flatMap(commit => commit.files ?? []).filter(path => paths.includes(path))
    if (!row || !files.length) return no('The phase has none of these files.')
    return exclusive(store, record, () => takeOutOfPhase(record, row, files), {
      since: new Date().toISOString(),
      activity: 'Leaving the files out…',
      phase: row.api.number,
      task: null,
      planning: false,
    })
  })

/**
 * Makes a commit that takes the files back, then notes for each that it isn't the product's. The
 * commit comes first, so when it throws, no answer is saved for the files.
 */
async function takeOutOfPhase(
  record: Stage06Memory,
  row: PhaseRow,
  files: readonly string[],
): Promise<Result<unknown>> {
  const run = newestRun(record)
  if (!run) return no('This stage has no run.')
  const target = phaseTarget(record, row)
  const env = await getShellEnv()
  const subject = `chore(stage-${pad2(record.stage.number)}): leave out ${someOf(files)}`
  try {
    const result = await commitPhase(target, { subject, body: '', run }, { env, takesBack: files })
    await answerForFiles(target.checkout, Object.fromEntries(files.map(path => [path, false])))
    recordCommit(record, run, row, result)
    // Its checks have seen an older commit.
    if (result.commit) outdateReport(row)
    // `leaveOutFiles` picks from the record's own commits, so they are read anew after this one.
    await store.seeOwnCommits(record, { fetches: false })
    return ok(null)
  } catch (error) {
    // Covers the steps after the commit too: the commit may exist although the answer is a
    // failure.
    return fail('git_failed', messageOf(error))
  }
}

async function addToPhase(record: Stage06Memory, row: PhaseRow, files: string[]): Promise<Result<unknown>> {
  const run = newestRun(record)
  if (!run) return no('This stage has no run.')
  const target = phaseTarget(record, row)
  const env = await getShellEnv()
  try {
    // The folder is held from the search for secrets until the commit, because another stage may
    // be working in it. A refusal inside is returned, not thrown, so it reaches the user as it is
    // and not as `git_failed`.
    return await hold(target, { env, runId: run.id }, async tree => {
      // These are the stage's own values, which the files are searched for. The shell's
      // environment above is the one that git runs with.
      const secrets = await stageEnv(record.project.id, record.stage.number)
      // One file with a leak refuses the whole request: of three files with one leak, none is
      // committed.
      const leak = leakReason(await leaksIn(tree, { env: secrets }, await tree.head(), { paths: files }))
      if (leak) return no(leak)
      const subject = `chore(stage-${pad2(record.stage.number)}): what was changed by hand`
      // `paths` names just the chosen files, so other changes in the folder aren't asked for here.
      const result = await commitPhase(
        target,
        { subject, body: '', run },
        { env, paths: files, agreed: files },
      )
      recordCommit(record, run, row, result)
      // Its checks have seen an older commit.
      if (result.commit) outdateReport(row)
      return ok(null)
    })
  } catch (error) {
    return fail('git_failed', messageOf(error))
  }
}
