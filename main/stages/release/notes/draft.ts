// Has an agent draft the release notes, beside whatever else the stage does. What somebody has written meanwhile stays.

import { AGENT_NAME, AGENT_PRODUCT, chooseAgent, runAgentTurn } from '../../../agents'
import { OS } from '../../../core/platform'
import { getShellEnv } from '../../../core/process'
import { fail, type Result } from '../../../core/result'
import type { ReleaseNotes } from '../../../deploy/records'
import { type Checkout, findCheckout, inWorkTree, lockedGit, plumbing } from '../../../git'
import { call, may, path } from '../../../session'
import { READS_ONLY } from '../../build'
import { fetchNewest, hasCommit } from '../../common/deploying/commit'
import { succeededDeployments } from '../../common/deploying/deployments'
import { askOnce } from '../../common/paid'
import { newestRun, workNow } from '../../common/record'
import { refusedDeployer } from '../../common/reviewers'
import { type Job, start } from '../../common/work'
import { readFeaturesDocument } from '../../definition'
import { NOTES, type Stage10Memory } from '../memory'
import { remember } from '../record/index-file'
import { eventChunk } from '../record/log'
import { phaseOf } from '../record/phase'
import { calledOf, hasOldNotes, liveRelease, nameByNotes, versionOf } from '../record/versions'
import type { Stage10View } from '../records'
import { store } from '../store'
import { noteDraft, notesPath } from './file'
import { draftedLine, notesPrompt, notesProtocol, parseNotes } from './prompt'

const LONGEST_TURN_MS = 10 * 60_000
const ACTIVITY = 'Drafting the release notes…'

export const draftNotes = (projectId: string): Promise<Result<Stage10View>> =>
  store.use(projectId, async record => {
    const refused = await refusedDeployer()
    if (refused) return refused
    if (record.sideWork.has(NOTES)) return fail('busy', 'The release notes are being drafted.')
    return begin(record, false)
  })

/**
 * When the stage is looked at: the first draft for a version comes by itself, to those who could have asked for it.
 */
export async function maybeDraft(record: Stage10Memory): Promise<void> {
  const isMissing = () => !record.notes || (hasOldNotes(record) && store.approves(record) !== null)
  const isWanted = () => isMissing() && !record.sideWork.has(NOTES) && phaseOf(record) !== 'locked'
  if (record.notesTried || !isWanted()) return
  record.notesTried = true
  if ((await may('canDeploy')) && isWanted()) begin(record, true)
}

function begin(record: Stage10Memory, isFirst: boolean): Result<Stage10View> {
  record.notesTried = true
  record.notesError = null
  return start(
    store,
    record,
    { ...workNow(ACTIVITY), step: null, kind: 'deploy' },
    {
      run: job => draft(record, job, isFirst),
      async failed({ message, stopped }) {
        record.notesError = stopped ? null : message
      },
    },
    NOTES,
  )
}

async function draft(
  record: Stage10Memory,
  { signal }: Pick<Job, 'signal'>,
  isFirst: boolean,
): Promise<void> {
  const place = notesPath(record.project.id)
  const before = await call<ReleaseNotes | null>('GET', place)
  if (!before.ok) throw new Error(before.error.message)
  record.notes = before.data
  if (isFirst && before.data && !hasOldNotes(record)) return
  const checkout = record.checkout ?? (await findCheckout(record.project.id))
  if (!checkout) {
    throw new Error(`The project isn’t checked out on ${OS.thisDevice}: write the notes by hand.`)
  }
  const env = await getShellEnv()
  const approved = await readFeaturesDocument(record.project)
  const document = { name: record.featuresDoc, text: approved?.text ?? null }
  const version = record.image?.version
  const live = liveRelease(record)
  // Notes that haven’t gone out yet name the version to come.
  const last = hasOldNotes(record) ? before.data?.version : null
  const previous = last ?? (live && calledOf(record, live.deployment)) ?? 'none (first release)'
  // The version may have been tested from another computer.
  if (record.image?.commit && !(await hasCommit(checkout, record.image.commit))) {
    await fetchNewest(checkout, signal).catch(() => {})
  }
  signal.throwIfAborted()
  const { commit, commits } = await released(record, checkout)
  const agent = await chooseAgent(null, env, record.stage.tools)
  signal.throwIfAborted()
  const runId = newestRun(record)?.id
  const prompt = notesPrompt({ name: record.project.name, previous, document, commits })
  const turn = await inWorkTree(checkout, commit, cwd =>
    askOnce(record, prompt, () =>
      runAgentTurn({
        ...READS_ONLY,
        agent,
        cwd,
        sessionId: null,
        env,
        signal,
        prompt,
        appendSystemPrompt: notesProtocol(previous),
        timeoutMs: LONGEST_TURN_MS,
        ...(runId && { record: { runId, purpose: 'release-notes' } }),
      }),
    ),
  )
  signal.throwIfAborted()
  const product = AGENT_PRODUCT[turn.engine]
  if (!turn.ok) throw new Error(`${product} didn’t draft the release notes: ${turn.error || 'it stopped'}`)
  const notes = parseNotes(turn.text)
  if (!notes) throw new Error(`${product} gave no release notes.`)
  const replaces = before.data?.updatedAt ?? null
  const saved = await call<ReleaseNotes>('PUT', place, { ...notes, replaces })
  if (!saved.ok) throw new Error(`Couldn’t save the release notes: ${saved.error.message}`)
  const drafted = draftedLine(AGENT_NAME[turn.engine], document.name)
  record.notes = saved.data
  record.drafted = drafted
  noteDraft(record.project.id, { drafted, body: saved.data.body })
  if (version) nameReleased(record, version)
}

/** The drafted version may have gone out without its notes: it gets their number all the same. */
function nameReleased(record: Stage10Memory, version: string): void {
  const deployment = succeededDeployments(record).find(each => versionOf(record, each) === version)
  const entry = deployment && record.entries[deployment.id]
  const called = entry?.called === null ? nameByNotes(record, version) : null
  if (!entry || !called) return
  const { id, result, finishedAt, runIds } = deployment
  const named = { ...entry, called }
  remember(record, id, named)
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${id}`,
    body: { result, finishedAt, called },
  })
  const run = record.runs.find(each => each.id === runIds.at(-1))
  if (run) store.log(record, run, [eventChunk({ type: 'release', deploymentId: id, entry: named })])
}

const MOST_COMMITS = '60'

/** The commit to read, and what has come to it since the live release. */
async function released(
  record: Stage10Memory,
  checkout: Checkout,
): Promise<{ commit: string; commits: string }> {
  const live = liveRelease(record)
  const since = live?.entry?.plan.sha ?? live?.deployment.commit
  return lockedGit(checkout, async handle => {
    const known = async (commit: string | null | undefined) =>
      /^[\da-f]{7,40}$/i.test(commit ?? '') ? plumbing.sha(handle, commit ?? '') : null
    const to = await known(record.image?.commit)
    const from = await known(since)
    const range = to && from ? `${from}..${to}` : (to ?? 'HEAD')
    const log = ['log', '--oneline', '--no-decorate', '-n', MOST_COMMITS, range, '--']
    const { code, stdout } = await plumbing.git(handle, log)
    return { commit: to ?? 'HEAD', commits: code === 0 ? stdout : '' }
  })
}
