// Two members of one workspace, each with an application that watches the same services.

import { EventEmitter, once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSlack } from '../../../test/doubles/slack'
import { keep } from '../../connectors/common/kept'
import { config } from '../../core/config'
import {
  activeWorkspaceId,
  approveStage,
  call,
  createProject,
  getIdToken,
  listProjects,
  observeStages,
  ownMemberId,
} from '../../session'
import { must, testServices } from '../../session/for-tests'
import type { Run, StageStatus } from '../../session/records'
import { tellObserver as observed } from '../../session/service/observations'
import { resolve } from '../../session/workspace/access'
import { invite } from '../../session/workspace/members'
import { registerNotices } from '../notices'
import { listConversations, observeConversations, registerPeople } from '../people'
import { openConversation, sendMessage } from '../people/conversations'
import type { Assignment, InboxItem, Teammate, TeammatePreset } from '../records'
import { assign, crewOverview, nudge, observeCrew, patchAssignment } from '../teammates'
import { watchMessages } from './messages'
import { type SlackPost, slackQueue } from './slack'
import { watchStages } from './stages'
import { watchWaits } from './waits'

/**
 * Sets up a workspace with Ines, who owns the project, and Ben, whom she invites as a reviewer. It
 * returns with Ines signed in, so a test that needs Ben has to call `as('ben')` first.
 */
async function members() {
  const services = await testServices()
  const { shell } = services
  registerNotices()
  // The observers outlive a test. Unless they are cleared, the watchers of one test would go on
  // reacting in the next.
  onTestFinished(() => {
    observeStages(null)
    observeCrew(null)
    observeConversations(null)
  })
  // Signing in doesn't yet settle the workspace. `resolve` has to follow before the member's own
  // id can be read.
  const as = async (name: 'ines' | 'ben') => {
    await services.signIn(`${name}@example.com`)
    must(await resolve())
    return (await ownMemberId())!
  }
  await services.addPerson('ben@example.com')
  await as('ines')
  must(await invite('ben@example.com', 'reviewer'))
  // Ben signs in after the invitation, which is what makes him a member with an id. Ines comes
  // back last, so the project and the token below are hers.
  const ben = await as('ben')
  const ines = await as('ines')
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))

  // Taken while Ines is signed in. Requests with this token remain hers after Ben has signed in on
  // this computer.
  const token = await getIdToken()
  const workspace = activeWorkspaceId()!
  /** What Ines does on her own computer, whoever is signed in here. */
  const elsewhere = async <T>(method: string, path: string, body: unknown = {}): Promise<T> => {
    const headers = {
      authorization: `Bearer ${token}`,
      'content-type': 'application/json',
      'x-workspace-id': workspace,
    }
    const init = { method, headers, body: JSON.stringify(body) }
    const answer = await fetch(config().pipelineApiUrl + path, init)
    if (!answer.ok) throw new Error(await answer.text())
    // A 204 has no body, so parsing it as JSON would throw.
    return answer.status === 204 ? (null as T) : ((await answer.json()) as { data: T }).data
  }
  // Starts a run as Ines and brings it to running. The returned function moves that same run on to
  // its next status.
  const begin = async (number: number) => {
    const run = await elsewhere<Run>('POST', `/projects/${project.id}/stages/${number}/runs`, {
      trigger: 'user',
    })
    const become = (status: string, more = {}) => elsewhere('PATCH', `/runs/${run.id}`, { status, ...more })
    await become('running')
    return become
  }
  const inbox = async () => (await shell.ask('notifications:get-inbox')) as InboxItem[]
  const titles = async () => (await inbox()).map(({ title }) => title)
  return { ...services, as, ines, ben, project, elsewhere, begin, inbox, titles }
}

/** What is told comes a moment after what it is about was read. */
/** Long enough for what would be told. */
const moment = () => new Promise(resolve => setTimeout(resolve, 300))

test('who may approve learns what waits for them and what has finished, each once', async () => {
  const { begin, project, inbox, titles, shell } = await members()
  watchStages()
  // The first listing is the baseline that later ones are compared with.
  must(await listProjects())
  const become = await begin(1)
  // The watcher learns of changes through listings, so each step gets its own. Otherwise it would
  // miss that the stage was running.
  must(await listProjects())
  await become('needs_review')
  must(await listProjects())
  const waits = 'Stage 01 is waiting for your approval — Premise / Need'
  await expect.poll(titles).toEqual([waits])
  expect((await inbox())[0]).toMatchObject({ kind: 'waiting_on_you', read: false })
  // Lists the same state again. The count of shown notices at the end proves that this told
  // nothing new.
  must(await listProjects())
  must(await approveStage(project.id, 1, {}))
  // Approval settles the entry at once, before another listing. It stays in the inbox under its
  // old title, but as kind "pipeline".
  expect((await inbox()).filter(({ kind }) => kind === 'waiting_on_you')).toEqual([])
  must(await listProjects())
  await moment()
  expect(await titles()).toEqual(['Stage 01 completed — Premise / Need', waits])
  // They have approved it themselves.
  expect(await inbox()).toMatchObject([{ read: true }, { kind: 'pipeline', read: true }])
  // One for the wait and one for the completion. The repeated listings have added none.
  expect(shell.notices.shown).toHaveLength(2)
})

test('a reviewer hears that something is in review, and why it failed', async () => {
  const { as, begin, inbox } = await members()
  // Ben has to be signed in before the first listing, so that the baseline is his. As a reviewer
  // he may not approve, and reads "is in review" instead of being asked for approval.
  await as('ben')
  watchStages()
  const listed = async () => {
    must(await listProjects())
    return inbox()
  }
  await listed()
  const become = await begin(1)
  // The line break in the message becomes a space in the notice.
  await become('failed', { error: { message: 'No space\nleft.' } })
  const failure = { tone: 'danger', body: 'No space left.' }
  // Every attempt of the poll lists the projects anew, since `listed` does both.
  await expect.poll(listed).toMatchObject([failure])
  const again = await begin(1)
  // Shows the watcher the second run at work, between the failure and the review.
  await listed()
  await again('needs_review')
  const review = { title: 'Stage 01 is in review — Premise / Need', kind: 'pipeline' }
  // The newest entry comes first, and the earlier failure stays.
  await expect.poll(listed).toMatchObject([review, failure])
})

test('a deploy is told when it begins and when it ends, also to who wants to hear of nothing else', async () => {
  const { project, titles, shell } = await members()
  // With these three off, completions, failures and waits of ordinary stages are silent. What is
  // still told below is told because stage 8 is a deploy.
  await shell.ask('notifications:set-prefs', {
    stageCompleted: false,
    stageFailed: false,
    waitingOnYou: false,
  })
  watchStages()
  const become = async (...statuses: StageStatus[]) => {
    // The first status goes to stage 7 and the second to stage 8. For other stages the index finds
    // nothing, so they keep their own status.
    const stages = project.stages.map(stage => ({
      ...stage,
      status: statuses[stage.number - 7] ?? stage.status,
    }))
    // Hands the observer a project directly, without a request, so that any combination of
    // statuses can be played.
    observed({ kind: 'project', project: { ...project, stages } })
    await moment()
    return titles()
  }
  expect(await become('running', 'not_started')).toEqual([])
  const started = 'Stage 08 started — Deploy to test environment'
  // Stage 7 is done in the same step, but its completion is turned off, so just the start of the
  // deploy appears.
  expect(await become('done', 'running')).toEqual([started])
  const ended = 'Stage 08 is waiting for your approval — Deploy to test environment'
  expect(await become('done', 'needs_review')).toEqual([ended, started])
  // The end was already told when the deploy came up for approval. Its approval adds nothing.
  expect(await become('done', 'done')).toEqual([ended, started])
})

test('an AI teammate’s wait reaches whom it waits for, once, and again when they are nudged', async () => {
  const { as, ines, ben, project, elsewhere, inbox, titles } = await members()
  const presets = must(await call<TeammatePreset[]>('GET', '/agentic-team/presets'))
  // The label and description belong to the preset and not to a teammate, so they are left out of
  // what is posted.
  const { label: _, description: __, ...preset } = presets.find(each => each.preset === 'product')!
  const quill = must(
    await call<Teammate>('POST', '/agentic-team/teammates', { ...preset, tools: [], pairedMemberId: ben }),
  )
  const work = must(await assign({ teammateId: quill.id, projectId: project.id, stageNumber: 2 }))
  const wait = async (waitingReason: string): Promise<Assignment> =>
    must(await patchAssignment(work.id, { status: 'waiting_on_human', waitingReason }))
  // The wait exists before anybody watches. Unlike old messages, a wait that is already there at
  // the first look is told.
  await wait('Which\nmarket?')
  watchWaits()
  const look = async () => {
    must(await crewOverview())
    await moment()
    return titles()
  }
  // Ines gave the work, but the teammate is paired with Ben, and a partner comes first. Her
  // application stays silent.
  expect(await look()).toEqual([])

  // A change of session clears the ids already announced, so the wait that was passed over for
  // Ines counts as new for Ben.
  await as('ben')
  const told = `${quill.name} is waiting on you`
  expect(await look()).toEqual([told])
  expect(await inbox()).toMatchObject([
    {
      body: 'Which market?',
      meta: `Agentic team · ${quill.name} · Shop · Features`,
      open: { href: `/agentic-team?talk=${quill.id}` },
    },
  ])
  expect(await look()).toEqual([told])
  // The nudge changes `lastNudgedAt`, which is part of the wait's id. The same wait is thus told a
  // second time, while the plain repeat before it was not.
  must(await nudge(work.id))
  expect(await look()).toEqual([told, told])
  await elsewhere('PATCH', `/agentic-team/assignments/${work.id}`, { status: 'working' })
  // An entry that was told just now isn't settled, in case the overview is older than it. Moving
  // the clock on by a minute takes both entries past that grace period.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  await look()
  later.mockRestore()
  // Settled waits aren't deleted: both stay, as kind "agent".
  expect((await inbox()).map(({ kind }) => kind)).toEqual(['agent', 'agent'])

  await as('ines')
  await wait('Which price?')
  // Ben is still the partner, so this wait isn't for Ines. It now counts as announced all the
  // same.
  expect(await look()).toEqual([])
  // Nobody is paired with it any more: it waits for who gave the work.
  must(await call('PATCH', `/agentic-team/teammates/${quill.id}`, { pairedMemberId: null }))
  // A fresh wait is needed, because the last one is already marked as announced and unpairing
  // alone would tell nothing.
  await wait('Which colour?')
  expect(await look()).toEqual([told])
  expect(work.memberId).toBe(ines)
})

test('new messages are told while nobody looks at them, also the answer to one’s own', async () => {
  const { as, ben, elsewhere, inbox, shell } = await members()
  registerPeople()
  const { id } = must(await openConversation({ memberId: ben }))
  // Gives every message a `clientId` of its own, also when two have the same text.
  let count = 0
  const ines = (text: string) =>
    elsewhere('POST', `/team/conversations/${id}/messages`, {
      text,
      attachments: [],
      clientId: `client-${count++}`,
    })
  // These two are unread before Ben's application watches. They become the baseline and are not
  // told.
  await ines('One')
  await ines('Two')

  await as('ben')
  watchMessages()
  const bodies = async () => {
    must(await listConversations())
    await moment()
    return (await inbox()).map(({ body }) => body)
  }
  expect(await bodies()).toEqual([])
  await ines('Three')
  expect(await bodies()).toEqual(['Three'])
  await shell.ask('team:read', id)
  // Ben's own message mustn't be told to him, nor keep the answer to it from being told.
  must(await sendMessage(id, { text: 'Fine', attachments: [], clientId: 'client-of-ben' }))
  await ines('Good, @ben.')
  // With team messages turned off, a mention still gets through, and a message without one
  // doesn't.
  await shell.ask('notifications:set-prefs', { teamMessages: false })
  expect(await bodies()).toEqual(['Good, @ben.', 'Three'])
  await ines('Anything else?')
  expect(await bodies()).toHaveLength(2)
  // Both arrive before the next listing, and the last one mentions nobody. The notice still quotes
  // the mention, so looking at the last message alone wouldn't do.
  await ines('@ben, one more thing.')
  await ines('No hurry.')
  expect(await bodies()).toEqual(['@ben, one more thing.', 'Good, @ben.', 'Three'])
  await shell.ask('team:read', id)
  // Reading the conversation also marks its inbox entries as read.
  expect((await inbox()).filter(({ read }) => !read)).toEqual([])

  await shell.ask('notifications:set-prefs', { teamMessages: true })
  // Notices are on again, so it is the open conversation in a focused window that keeps this
  // message from being told.
  await shell.ask('team:viewing', id)
  shell.windows.all()[0]!.state.focused = true
  await ines('Are you there?')
  expect(await bodies()).toHaveLength(3)
})

test('whoever signs in next on this computer is told nothing of what the one before had coming', async () => {
  const { as, ben, elsewhere, inbox, shell } = await members()
  const { id } = must(await openConversation({ memberId: ben }))
  const say = (text: string) =>
    elsewhere('POST', `/team/conversations/${id}/messages`, { text, attachments: [], clientId: text })
  await say('Hello')
  await as('ben')
  // Leaves the mention as the one reason to tell, so the message below would reach Ben if he
  // stayed.
  await shell.ask('notifications:set-prefs', { teamMessages: false })
  watchMessages()
  must(await listConversations())
  await moment()
  await say('@ben, between us: they want to sell.')

  // The real function is kept before the spy replaces it, so that the mock can pass requests on.
  const { fetch } = globalThis
  const line = new EventEmitter()
  // Listens before the request can happen. An event that fires before `once` is called would be
  // missed, and the test would hang.
  const asked = once(line, 'asked')
  const slow = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (String(url).endsWith('/me')) {
      // Only the first request for `/me` is held up. With the spy gone, signing in as Ines gets
      // its answers normally.
      slow.mockRestore()
      line.emit('asked')
      await once(line, 'answered')
    }
    return fetch(url, init)
  })
  // The listing returns while `/me` still hangs, so it is the telling that waits for it.
  must(await listConversations())
  await asked
  // Changes the user in the middle: the answer for Ben arrives once Ines is signed in, and must
  // not end up in her inbox.
  await as('ines')
  line.emit('answered')
  await moment()
  expect(await inbox()).toEqual([])
  expect(shell.notices.shown).toEqual([])
})

test('of all who have connected Slack, one posts', async () => {
  const { as, settings } = await members()
  const slack = await startSlack()
  onTestFinished(() => slack.close())
  settings({ PLOVIN_SLACK_API_URL: slack.url })
  const channel = { id: 'C0RELEASES', name: 'releases', private: false, member: true }
  // Stores the Slack connection on this computer. Calling it again replaces the choice of events.
  const connect = (events = {}) =>
    keep('slack', 'bot', {
      token: slack.token!,
      team: slack.team,
      channel,
      events: { approvals: true, completions: true, failures: true, ...events },
    })
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warned.mockRestore())
  // The key is also the text, so the list of texts shows which posts went out and in which order.
  const post = (key: string, at: string | null = null): SlackPost => ({
    event: 'approvals',
    key,
    at,
    message: () => ({ text: key }),
  })
  // Two queues play two members' computers. They share no memory, so what keeps them from posting
  // twice lies outside them.
  const hers = slackQueue({ letOthersMs: 300 })
  const his = slackQueue({ letOthersMs: 300 })
  const texts = () => slack.messages.map(({ text }) => text)

  // This computer may know Slack from another workspace, whose people it is none of their business.
  await connect()
  const known = (workspace: string) =>
    call('PUT', '/integrations/slack', {
      connectionType: 'api',
      status: 'connected',
      config: { workspace },
    })
  // Nothing has been recorded for this workspace yet, and next another Slack name is. Neither lets
  // a post out, although the token works.
  hers.add([post('private')])
  await hers.idle()
  must(await known('Another company'))
  hers.add([post('private')])
  await hers.idle()
  expect(texts()).toEqual([])
  must(await known(slack.team.name))

  // Who doesn't want to hear of it leaves it to others.
  await connect({ approvals: false })
  hers.add([post('one')])
  await hers.idle()
  await connect()
  his.add([post('one'), post('two')])
  await his.idle()
  await as('ben')
  // The first two have been posted by the other queue, so this one adds just "three".
  hers.add([post('one'), post('two'), post('three')])
  await hers.idle()
  expect(texts()).toEqual(['one', 'two', 'three'])

  const longAgo = new Date(Date.now() - 2 * 24 * 60 * 60_000).toISOString()
  // Two days old by its date, this is too late to post, and it is missing from the final list.
  hers.add([post('old', longAgo)])
  // Slack refuses this post for good, so "lost" is given up and doesn't appear later. The failure
  // is what makes this queue hold back below.
  slack.plan('chat.postMessage', { error: 'channel_not_found' })
  hers.add([post('lost')])
  await hers.idle()
  // Whoever has just failed lets others go first, and tries again when there is nobody.
  hers.add([post('four')])
  // The head start of 50 ms is shorter than the 300 ms for which the failed queue holds back. The
  // other one therefore posts "four", and it appears once.
  await new Promise(resolve => setTimeout(resolve, 50))
  his.add([post('four')])
  await Promise.all([hers.idle(), his.idle()])
  // Nobody else has this one, so after its pause the queue posts it itself.
  hers.add([post('five')])
  await hers.idle()
  // It takes no more in this second.
  slack.plan('chat.postMessage', { status: 429, retryAfter: 1 })
  hers.add([post('six')])
  await hers.idle()
  expect(texts()).toEqual(['one', 'two', 'three', 'four', 'five', 'six'])
})
