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
import { passed } from '../../common/deploying/deployments'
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
  store.use(projectId, async r => {
    const refused = await refusedDeployer()
    if (refused) return refused
    if (r.beside.has(NOTES)) return fail('busy', 'The release notes are being drafted.')
    return begin(r, false)
  })

/**
 * When the stage is looked at: the first draft for a version comes by itself, to those who could have asked for it.
 */
export async function maybeDraft(r: Stage10Memory): Promise<void> {
  const isMissing = () => !r.notes || (hasOldNotes(r) && store.approves(r) !== null)
  const isWanted = () => isMissing() && !r.beside.has(NOTES) && phaseOf(r) !== 'locked'
  if (r.notesTried || !isWanted()) return
  r.notesTried = true
  if ((await may('canDeploy')) && isWanted()) begin(r, true)
}

function begin(r: Stage10Memory, isFirst: boolean): Result<Stage10View> {
  r.notesTried = true
  r.notesError = null
  return start(
    store,
    r,
    { ...workNow(ACTIVITY), step: null, kind: 'deploy' },
    {
      run: job => draft(r, job, isFirst),
      async failed({ message, stopped }) {
        r.notesError = stopped ? null : message
      },
    },
    NOTES,
  )
}

async function draft(r: Stage10Memory, { signal }: Pick<Job, 'signal'>, isFirst: boolean): Promise<void> {
  const place = notesPath(r.project.id)
  const before = await call<ReleaseNotes | null>('GET', place)
  if (!before.ok) throw new Error(before.error.message)
  r.notes = before.data
  if (isFirst && before.data && !hasOldNotes(r)) return
  const checkout = r.checkout ?? (await findCheckout(r.project.id))
  if (!checkout) {
    throw new Error(`The project isn’t checked out on ${OS.thisDevice}: write the notes by hand.`)
  }
  const env = await getShellEnv()
  const approved = await readFeaturesDocument(r.project)
  const document = { name: r.featuresDoc, text: approved?.text ?? null }
  const version = r.image?.version
  const live = liveRelease(r)
  // Notes that haven’t gone out yet name the version to come.
  const last = hasOldNotes(r) ? before.data?.version : null
  const previous = last ?? (live && calledOf(r, live.deployment)) ?? 'none (first release)'
  // The version may have been tested from another computer.
  if (r.image?.commit && !(await hasCommit(checkout, r.image.commit))) {
    await fetchNewest(checkout, signal).catch(() => {})
  }
  signal.throwIfAborted()
  const { commit, commits } = await released(r, checkout)
  const agent = await chooseAgent(null, env, r.stage.tools)
  signal.throwIfAborted()
  const runId = newestRun(r)?.id
  const prompt = notesPrompt({ name: r.project.name, previous, document, commits })
  const turn = await inWorkTree(checkout, commit, cwd =>
    askOnce(r, prompt, () =>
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
  r.notes = saved.data
  r.drafted = drafted
  noteDraft(r.project.id, { drafted, body: saved.data.body })
  if (version) nameReleased(r, version)
}

/** The drafted version may have gone out without its notes: it gets their number all the same. */
function nameReleased(r: Stage10Memory, version: string): void {
  const deployment = passed(r).find(each => versionOf(r, each) === version)
  const entry = deployment && r.entries[deployment.id]
  const called = entry?.called === null ? nameByNotes(r, version) : null
  if (!entry || !called) return
  const { id, result, finishedAt, runIds } = deployment
  const named = { ...entry, called }
  remember(r, id, named)
  store.post(r, { method: 'PATCH', path: path`/deployments/${id}`, body: { result, finishedAt, called } })
  const run = r.runs.find(each => each.id === runIds.at(-1))
  if (run) store.log(r, run, [eventChunk({ type: 'release', deploymentId: id, entry: named })])
}

const MOST_COMMITS = '60'

/** The commit to read, and what has come to it since the live release. */
async function released(r: Stage10Memory, checkout: Checkout): Promise<{ commit: string; commits: string }> {
  const live = liveRelease(r)
  const since = live?.entry?.plan.sha ?? live?.deployment.commit
  return lockedGit(checkout, async handle => {
    const known = async (commit: string | null | undefined) =>
      /^[\da-f]{7,40}$/i.test(commit ?? '') ? plumbing.sha(handle, commit ?? '') : null
    const to = await known(r.image?.commit)
    const from = await known(since)
    const range = to && from ? `${from}..${to}` : (to ?? 'HEAD')
    const log = ['log', '--oneline', '--no-decorate', '-n', MOST_COMMITS, range, '--']
    const { code, stdout } = await plumbing.git(handle, log)
    return { commit: to ?? 'HEAD', commits: code === 0 ? stdout : '' }
  })
}
