// Has an agent draft the release notes, while the stage may do other work. Notes that somebody has written meanwhile aren't replaced.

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

/** Drafts the notes because the user has asked for it. */
export const draftNotes = (projectId: string): Promise<Result<Stage10View>> =>
  store.use(projectId, async record => {
    const refused = await refusedDeployer()
    if (refused) return refused
    if (record.sideWork.has(NOTES)) return fail('busy', 'The release notes are being drafted.')
    return startDraft(record, { isFirst: false })
  })

/** Called when somebody looks at the stage. The first draft for a version begins by itself, if that person may deploy. */
export async function maybeDraft(record: Stage10Memory): Promise<void> {
  const areMissing = () => !record.notes || (hasOldNotes(record) && store.approves(record) !== null)
  const isWanted = () => areMissing() && !record.sideWork.has(NOTES) && phaseOf(record) !== 'locked'
  if (record.notesTried || !isWanted()) return
  record.notesTried = true
  if ((await may('canDeploy')) && isWanted()) startDraft(record, { isFirst: true })
}

function startDraft(record: Stage10Memory, { isFirst }: { isFirst: boolean }): Result<Stage10View> {
  record.notesTried = true
  record.notesError = null
  return start(
    store,
    record,
    { ...workNow(ACTIVITY), step: null, kind: 'deploy' },
    {
      run: job => draft(record, job, { isFirst }),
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
  { isFirst }: { isFirst: boolean },
): Promise<void> {
  const notesRoute = notesPath(record.project.id)
  const earlierNotes = await call<ReleaseNotes | null>('GET', notesRoute)
  if (!earlierNotes.ok) throw new Error(earlierNotes.error.message)
  record.notes = earlierNotes.data
  if (isFirst && earlierNotes.data && !hasOldNotes(record)) return

  const checkout = record.checkout ?? (await findCheckout(record.project.id))
  if (!checkout) {
    throw new Error(`The project isn’t checked out on ${OS.thisDevice}: write the notes by hand.`)
  }
  const env = await getShellEnv()
  const approved = await readFeaturesDocument(record.project)
  const document = { name: record.featuresDoc, text: approved?.text ?? null }
  const version = record.image?.version
  const previous = previousVersion(record, earlierNotes.data)

  // The version may have been tested from another computer.
  if (record.image?.commit && !(await hasCommit(checkout, record.image.commit))) {
    await fetchNewest(checkout, signal).catch(() => {})
  }
  signal.throwIfAborted()
  const { commit, commits } = await commitsToTell(record, checkout)
  const agent = await chooseAgent(null, env, record.stage.tools)
  signal.throwIfAborted()

  const runId = newestRun(record)?.id
  const features = record.image?.features ?? null
  const prompt = notesPrompt({ name: record.project.name, previous, document, features, commits })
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

  // The service refuses the draft when somebody has changed the notes since they were read above.
  const replaces = earlierNotes.data?.updatedAt ?? null
  const saved = await call<ReleaseNotes>('PUT', notesRoute, { ...notes, replaces })
  if (!saved.ok) throw new Error(`Couldn’t save the release notes: ${saved.error.message}`)
  const drafted = draftedLine(AGENT_NAME[turn.engine], document.name)
  record.notes = saved.data
  record.drafted = drafted
  noteDraft(record.project.id, { drafted, body: saved.data.body })
  if (version) nameReleasedVersion(record, version)
}

/** The number after which the agent is to propose the next one: "v1.3.0" */
function previousVersion(record: Stage10Memory, earlierNotes: ReleaseNotes | null): string {
  // Notes that haven’t gone out yet name the version to come, so only old ones tell the last number.
  const lastNumber = hasOldNotes(record) ? earlierNotes?.version : null
  const live = liveRelease(record)
  return lastNumber ?? (live && calledOf(record, live.deployment)) ?? 'none (first release)'
}

/** Gives a version the number of its notes, as "v1.5.0" (`called`), when it went out before they were drafted. */
function nameReleasedVersion(record: Stage10Memory, version: string): void {
  const deployment = succeededDeployments(record).find(each => versionOf(record, each) === version)
  const entry = deployment && record.entries[deployment.id]
  const called = entry?.called === null ? nameByNotes(record, version) : null
  if (!entry || !called) return
  const { id, result, finishedAt, runIds } = deployment
  const namedEntry = { ...entry, called }
  remember(record, id, namedEntry)
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${id}`,
    body: { result, finishedAt, called },
  })
  const run = record.runs.find(each => each.id === runIds.at(-1))
  if (run) store.log(record, run, [eventChunk({ type: 'release', deploymentId: id, entry: namedEntry })])
}

/** So many commits are listed for the agent. */
const MOST_COMMITS = '60'

/** The commit that the agent gets to read, and the list of commits since the live release. */
async function commitsToTell(
  record: Stage10Memory,
  checkout: Checkout,
): Promise<{ commit: string; commits: string }> {
  const live = liveRelease(record)
  const since = live?.entry?.plan.sha ?? live?.deployment.commit
  return lockedGit(checkout, async handle => {
    /** The whole id of a commit. Null: there is none, or it isn't in this checkout. */
    const shaHere = async (commit: string | null | undefined) =>
      commit && /^[\da-f]{7,40}$/i.test(commit) ? plumbing.sha(handle, commit) : null
    const to = await shaHere(record.image?.commit)
    const from = await shaHere(since)
    const range = to && from ? `${from}..${to}` : (to ?? 'HEAD')
    const log = ['log', '--oneline', '--no-decorate', '-n', MOST_COMMITS, range, '--']
    const { code, stdout } = await plumbing.git(handle, log)
    return { commit: to ?? 'HEAD', commits: code === 0 ? stdout : '' }
  })
}
