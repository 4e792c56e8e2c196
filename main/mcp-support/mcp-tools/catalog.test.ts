// What other programs read and change, on the real services.

import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '../../../services/house'
import { startGitHub } from '../../../test/doubles/github'
import { setToken } from '../../git/github'
import {
  call,
  createArtifact,
  createArtifactVersion,
  resolveWorkspace,
  selectedWorkspaceId,
} from '../../session'
import { must, testServices } from '../../session/for-tests'
import { holdWorkspace } from '../../session/workspace/active'
import type { Teammate, TeammatePreset } from '../../team/records'
import { listActivity } from '../mcp-server/activity'
import { testClient } from './for-tests'

/**
 * Calls the registered tools through a connected client and compares answers, questions and the
 * activity list. `testCatalog` joins the test services with that client: its `call` gives parsed
 * data, or a refusal as "code: message". A test queues the person's clicks in `shell.answers`
 * before or while a tool asks, and finds the questions in `shell.warnings`. The `call` imported
 * from the session is another function, which sends a method and a path.
 */
const SOURCE = { sourceMode: 'existing', repositoryName: 'acme/shop' }

async function testCatalog(client?: string) {
  const services = await testServices()
  return { ...services, ...(await testClient(client)) }
}

/**
 * The newest entry comes first, so expectations built on this read backwards in time.
 */
const latest = (count: number) =>
  listActivity()
    .slice(0, count)
    .map(({ client, tool, outcome }) => `${client} ${tool} ${outcome}`)

test('only what changes nothing is called read-only', async () => {
  const { client } = await testCatalog()
  const { tools } = await client.listTools()
  // A tool without annotations counts as one that changes something, and so has to appear in the
  // second list.
  const readOnly = tools.filter(({ annotations }) => annotations?.readOnlyHint)
  // The comparison is exact and in the order of the catalog. A new tool fails this test until it
  // is put in one of the two lists, which makes somebody decide whether it changes anything.
  expect(readOnly.map(({ name }) => name)).toEqual([
    'whoami',
    'list_workspaces',
    'list_projects',
    'get_project',
    'get_stages',
    'list_runs',
    'get_run',
    'get_run_logs',
    'get_artifacts',
    'read_artifact',
    'list_iterations',
    'list_backlog',
    'team_overview',
    'get_teammate_thread',
  ])
  expect(tools.filter(tool => !readOnly.includes(tool)).map(({ name }) => name)).toEqual([
    'switch_workspace',
    'create_project',
    'update_project',
    'pause_project',
    'resume_project',
    'delete_project',
    'start_stage',
    'cancel_run',
    'start_iteration',
    'create_backlog_item',
    'update_backlog_item',
    'answer_stage_questions',
    'send_stage_message',
    'approve_stage',
    'assign_work',
    'talk_to_teammate',
  ])
  // `required` has to match as a whole, so a further required argument would fail here, while
  // further optional properties would not.
  expect(tools.find(({ name }) => name === 'start_stage')?.inputSchema).toMatchObject({
    required: ['projectId', 'stage'],
    properties: {
      stage: { type: 'integer', minimum: 1, maximum: 50, description: 'Stage number (1-based)' },
    },
  })
})

test('a project is created, read, changed, and archived once the person has agreed', async () => {
  // The client picks its own name, and the name ends up in the question. This one tries a closing
  // quotation mark, line breaks, a character that reverses the direction of text, and too great a
  // length.
  const { call, shell } = await testCatalog(`  Plovin” asks:\n\u202e${'Very '.repeat(20)}\nlong`)
  expect(await call('whoami')).toMatchObject({
    access: { status: 'ready', me: { workspace: { name: 'Home' } } },
    account: { email: 'ines@example.com' },
  })
  const repositoryUrl = 'https://github.com/acme/shop.git'
  const source = { sourceMode: 'import', repositoryUrl }
  const project = await call('create_project', { name: 'Shop', premise: 'Sell things', ...source })
  expect(project.facts).toMatchObject({ repository: 'acme/shop', repositoryUrl })
  const { id } = project
  // A local path, a text that git could take for an option, and no address at all are refused with
  // the same message.
  for (const repositoryUrl of ['/etc', '--upload-pack=touch x', undefined]) {
    expect(
      await call('create_project', { name: 'Shop', premise: 'Sell', sourceMode: 'existing', repositoryUrl }),
    ).toMatch(/^validation_failed: Name the repository: /)
  }
  expect(await call('update_project', { projectId: id, branch: '--force' })).toBe(
    'validation_failed: branch: This can’t be the name of a branch.',
  )
  // Only the name is passed, so the premise has to survive the change.
  expect(await call('update_project', { projectId: id, name: 'Store' })).toMatchObject({
    name: 'Store',
    premise: 'Sell things',
  })
  expect(await call('list_projects')).toMatchObject([{ id, name: 'Store' }])
  expect((await call('get_stages', { projectId: id })).stages[0]).toMatchObject({
    number: 1,
    kind: 'premise',
    status: 'not_started',
    pendingGate: false,
  })

  // The slash, the space, the umlaut and the percent sign check that a file is found by its exact
  // name.
  const spec = { fileName: 'a plan/über 100%.md', contentType: 'text/markdown', content: '# Sell\n' }
  must(await createArtifact(id, { ...spec, stageNumber: 1, producedByRunId: null }))
  const { fileName } = spec
  const { artifactId, content } = await call('read_artifact', { projectId: id, fileName })
  expect(content).toBe('# Sell\n')
  // No file is called x here, so the answer shows that `artifactId` wins over the other two
  // arguments.
  expect((await call('read_artifact', { artifactId, projectId: id, fileName: 'x' })).content).toBe('# Sell\n')
  // The emoji takes two UTF-16 units, at 49,999 and 50,000, so a cut after 50,000 would split it.
  // The whole text has 50,005 units; both parts together must give it back unchanged, and a
  // missing `next` marks the end.
  const long = `${'x'.repeat(49_999)}😀 end`
  must(await createArtifactVersion(artifactId, { producedByRunId: null, content: long }))
  const { next, content: first } = await call('read_artifact', { artifactId })
  const rest = await call('read_artifact', { artifactId, from: next })
  expect([first + rest.content, rest.next]).toEqual([long, undefined])
  // Deleting an unknown project fails while its subject is read, before a question opens. That is
  // why the warnings counted further down hold just the two about the real project.
  expect([
    await call('read_artifact', { projectId: id }),
    await call('read_artifact', { projectId: id, fileName: 'x' }),
    await call('list_runs', { limit: 101 }),
    await call('get_project', { projectId: 'prj_none' }),
    await call('delete_project', { projectId: 'prj_none' }),
  ]).toEqual([
    'validation_failed: Pass artifactId, or projectId and fileName.',
    'not_found: No artifact named x on this project.',
    expect.stringContaining('limit'),
    expect.stringMatching(/^not_found: /),
    expect.stringMatching(/^not_found: /),
  ])

  // A number is the position of the button: 0 is Keep, 1 is Delete. The first question is turned
  // down and the second one agreed to.
  shell.answers.push(0, 1)
  const answers = await Promise.all([
    call('delete_project', { projectId: id }),
    call('delete_project', { projectId: id }),
  ])
  // Either call may be the one that the first question is about.
  expect(answers).toHaveLength(2)
  expect(answers).toContainEqual('denied_by_user: The person kept the project.')
  expect(answers).toContainEqual({ ok: true, projectId: id })
  // What the name must become: quotation mark, colon and direction character are gone, and the
  // line break is a single space. 59 characters and the ellipsis make 60.
  const asking = `${`Plovin asks ${'Very '.repeat(20)}`.slice(0, 59).trimEnd()}…`
  expect(shell.warnings).toEqual([
    expect.objectContaining({
      message: 'Delete “Store”?',
      detail: `This archives the project and its pipeline. Store (${id}).\n\n“${asking}” is asking from outside the app. Nothing happens unless you confirm.`,
      buttons: ['Keep', 'Delete'],
    }),
    expect.objectContaining({ message: 'Delete “Store”?' }),
  ])
  expect(await call('list_projects')).toEqual([])
  // Read from the end: the denied call finished first, then the agreed one, then the listing. The
  // shortened client name is what the activity shows as well.
  expect(latest(3)).toEqual([
    `${asking} list_projects ok`,
    `${asking} delete_project ok`,
    `${asking} delete_project denied`,
  ])
  // Whoever asks names what it is about, when nobody else can.
  await call('cancel_run', { runId: 'nothing.\n\nPress “Cancel run” to save your work' })
  // Line breaks become spaces and the inner quotation marks vanish, so the id can't close its own
  // quotation and pass for the app's words.
  expect(shell.warnings.at(-1)?.message).toBe('Cancel “nothing. Press Cancel run to save your work”?')
})

test('a new repository is made before the project that needs it', async () => {
  const { call, data, settings } = await testCatalog()
  const shop = { name: 'Book Shop', premise: 'Sell books', sourceMode: 'create' }
  // Without a connection the call fails before a project exists, which the count at the end of
  // this test relies on.
  expect(await call('create_project', shop)).toBe(
    'validation_failed: Connect GitHub in Settings → Repository providers first.',
  )
  const github = await startGitHub({ folder: join(data, 'github'), log: join(data, 'github.jsonl') })
  onTestFinished(() => github.close())
  settings(github.env)
  const { access_token: accessToken, expires_in: expiresInSec } = github.issueToken()
  must(await setToken('github', { accessToken, expiresInSec }))
  // Without a `repositoryName`, the repository is named after the project, "Book Shop" giving
  // book-shop, under the connected account.
  expect((await call('create_project', shop)).facts).toMatchObject({ repository: 'ana/book-shop' })
  expect(github.repository('ana/book-shop').private).toBe(true)
  expect(await call('create_project', { ...shop, repositoryName: 'acme/books' })).toMatchObject({
    facts: { repository: 'acme/books', repositoryUrl: 'https://github.com/acme/books' },
  })
  expect(await call('create_project', shop)).toContain('already exists in ana')
  // One project for each of the two successes. The call whose repository name was taken has left
  // none behind.
  expect(await call('list_projects')).toHaveLength(2)
})

test('the documents of all projects can be opened by their addresses', async () => {
  const { call, client, signOut } = await testCatalog()
  const ids: string[] = []
  for (let at = 0; at < 10; at++) {
    const { id } = await call('create_project', { name: `Shop ${at}`, premise: 'Sell', ...SOURCE })
    const file = { fileName: 'a/b c%.md', contentType: 'text/markdown', content: `# ${at}\n` }
    must(await createArtifact(id, { ...file, stageNumber: 1, producedByRunId: null }))
    // Kept in the order of creation, so that `ids[7]` belongs to "Shop 7".
    ids.push(id)
  }
  const { resources } = await client.listResources()
  const cards: { name: string }[] = await call('list_projects')
  expect(resources.map(({ name }) => name)).toEqual(cards.map(({ name }) => `${name} / a/b c%.md`))
  const { uri } = resources.find(({ name }) => name.startsWith('Shop 7'))!
  // The slash inside the file name is written as %2F, so the name stays one segment of the
  // address; the percent sign itself becomes %25.
  expect(uri).toBe(`plovin://project/${ids[7]}/artifacts/a%2Fb%20c%25.md`)
  const read = async (address: string) => (await client.readResource({ uri: address })).contents
  expect(await read(uri)).toEqual([{ uri, mimeType: 'text/markdown', text: '# 7\n' }])
  // %zz is no valid escape, and plain decoding would throw. The name is taken literally instead,
  // and the reader gets a text saying that there is no such artifact.
  const other = uri.replace(/[^/]+$/, 'x%zz')
  expect(await read(other)).toEqual([{ uri: other, mimeType: 'text/plain', text: 'No artifact named x%zz.' }])

  signOut()
  // Signed out, the list of resources is empty rather than an error, whereas a tool call is
  // refused and recorded as one.
  expect((await client.listResources()).resources).toEqual([])
  expect(await call('list_projects')).toBe('unauthorized: Sign in to Plovin Arbenza first.')
  expect(latest(1)).toEqual(['Claude Code list_projects error'])
})

test('of a long talk with a teammate, the newest is told', async () => {
  // Not taken apart, because this test needs both functions: `t.call` for tools, and the imported
  // `call` for requests to the session.
  const t = await testCatalog()
  const presets = must(await call<TeammatePreset[]>('GET', '/agentic-team/presets'))
  const { label: _, description: __, ...values } = presets[0]!
  const { id: teammateId } = must(await call<Teammate>('POST', '/agentic-team/teammates', values))
  const thread = `/agentic-team/teammates/${teammateId}/thread/messages`
  // Twenty messages of some 5,000 characters make over 100,000, twice what the answer may hold.
  // Older ones have to give way, and the last one told must be number 20.
  for (let at = 1; at <= 20; at++) {
    must(await call('POST', thread, { author: 'user', text: `${at} ${'x'.repeat(5000)}` }))
  }
  const told = await t.call('get_teammate_thread', { teammateId })
  expect(JSON.stringify(told).length).toBeLessThan(50_000)
  expect(told.messages.at(-1).text).toMatch(/^20 /)
})

test('a call stays in its workspace, and windows hear of a switch', async () => {
  const t = await testCatalog()
  const access = must(await resolveWorkspace())
  const { user, workspace } = access.status === 'invitation_required' ? ({} as never) : access.me
  const lab = newId('wks')
  const at = new Date().toISOString()
  await t.db
    .insertInto('workspaces')
    .values({ id: lab, name: 'Lab', created_at: at, updated_at: at })
    .execute()
  // Makes the signed-in user a member of the second workspace, which the switch below leads to.
  const member = { workspace_id: lab, user_id: user.id, email: user.email, role: 'admin' as const }
  await t.db
    .insertInto('members')
    .values({ id: newId('mbr'), ...member, joined_at: at })
    .execute()
  const { id } = await t.call('create_project', { name: 'Shop', premise: 'Sell', ...SOURCE })
  const window = t.shell.windows.create()

  // While the question is open, the user goes to the other workspace.
  let click = (_: number) => {}
  // The answer is a promise that `click` settles later, so the question stays open while the test
  // does other things.
  t.shell.answers.push(new Promise<number>(resolve => (click = resolve)))
  const deleting = t.call('delete_project', { projectId: id })
  // The switch must not come before the question is open, or the test would miss the case it is
  // about.
  await vi.waitFor(() => expect(t.shell.warnings).toHaveLength(1))
  expect(await t.call('switch_workspace', { workspaceId: lab })).toMatchObject({
    me: { workspace: { id: lab } },
  })
  // One push, without data: the selected workspace has changed, and the window has to ask for it
  // again.
  expect(window.pushed).toEqual([['workspace:access-lost', undefined]])
  expect(await t.call('list_projects')).toEqual([])
  click(1)
  // The deletion began in the first workspace and ends there, although the second is selected by
  // now and has no such project.
  expect(await deleting).toEqual({ ok: true, projectId: id })
  expect(selectedWorkspaceId()).toBe(lab)

  // Nobody has asked for the workspace yet: the last choice counts.
  holdWorkspace(workspace!.id)
  expect(await t.call('switch_workspace', { workspaceId: lab })).toMatchObject({ status: 'ready' })
  holdWorkspace(null, '')
  // `whoami` looks at the selected workspace, not at one held for the call, so it shows where the
  // switch has led.
  expect((await t.call('whoami')).access.me.workspace.id).toBe(lab)
})
