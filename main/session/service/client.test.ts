/*
 * Drives the request layer over real HTTP against two kinds of partner: `testServices`, which
 * keeps projects, runs and artifacts, and `strangeService`, which answers whatever a test
 * prescribes and hands back the requests it got. Much of what is tested is state shared by the
 * whole process: the request listener, the sign-in source, the held workspace, the read gate,
 * registered secrets and the global `fetch`. Tests that replace the listener, the gate, the
 * workspace or `fetch` put them back through `onTestFinished`, so that this also happens after a
 * failure. Either partner has to be set up before the first request of a test.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { config } from '../../core/config'
import { remember } from '../../core/process'
import { must, strangeService, testServices } from '../for-tests'
import { setIdTokenSource } from '../id-token'
import { watchRequests } from '../reachability'
import type { Run } from '../records'
import { activeWorkspaceId, holdWorkspace, inWorkspace } from '../workspace/active'
import { createArtifact, createArtifactVersion, getArtifactBytes, getArtifacts } from './artifacts'
import { call, callOnce, gateReads, path, send } from './client'
import { createProject, getProject, listProjects } from './projects'
import { appendRunLogs, getAllRunLogs, getRunLogs, getRunLogsWhere, listRuns, startRun } from './runs'
import { getArtifactContentTagged, streamBytes, uploadBlob } from './transfers'

const PRODUCT = {
  name: 'Shop',
  premise: 'Sell things',
  source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: 'https://example.com/acme/shop' },
} as const

/**
 * Needs `testServices` to have been awaited. The project made here counts in later totals, as
 * where `listProjects` is expected to give one more than the test itself has created.
 */
async function startedRun() {
  const project = must(await createProject(PRODUCT))
  return { project, run: must(await startRun(project.id, 1, { trigger: 'user' })) }
}

test('a run log of any length is read whole, and its end alone when somebody follows it', async () => {
  await testServices()
  const { run } = await startedRun()
  // The counts below follow from these indexes, 0 to 4320. Every third line, beginning with 0, is
  // a system line: 4320 / 3 + 1 = 1441. Indexes 4301 to 4320 carry the tool's id, which makes 20.
  const lines = Array.from({ length: 4321 }, (_, index) => ({
    stream: index % 3 ? ('stdout' as const) : ('system' as const),
    text: `line ${index + 1}`,
    ts: new Date().toISOString(),
    toolInvocationId: index > 4300 ? 'tool' : null,
  }))
  expect(must(await getRunLogs(run.id))).toEqual({ lines: [], truncated: false })
  // 300 lines still fit into one reading of the end, so nothing is cut off yet.
  must(await appendRunLogs(run.id, lines.slice(0, 300)))
  expect(must(await getRunLogs(run.id))).toMatchObject({ lines: { length: 300 }, truncated: false })
  must(await appendRunLogs(run.id, lines.slice(300)))

  const all = must(await getAllRunLogs(run.id))
  expect(all.map(line => line.text)).toEqual(lines.map(line => line.text))
  expect(must(await getRunLogsWhere(run.id, { stream: 'system' }))).toHaveLength(1441)
  expect(must(await getRunLogsWhere(run.id, { toolInvocationId: 'tool' }))).toHaveLength(20)
  // Of 4321 lines the last 400 come back. As `seq` counts from 1, they begin with 4321 - 400 + 1 =
  // 3922.
  const end = must(await getRunLogs(run.id))
  expect(end).toMatchObject({ truncated: true, lines: { length: 400, 0: { seq: 3922 }, 399: { seq: 4321 } } })
})

test('requests fail in words while the service is away, and succeed again once it is back', async () => {
  const services = await testServices()
  const outcomes: string[] = []
  watchRequests(outcome => outcomes.push(outcome))
  onTestFinished(() => watchRequests(() => {}))
  const { project } = await startedRun()
  await services.stop()
  // Creating the project and its run has already reported answers. Without emptying the list, the
  // comparison below would see those too.
  outcomes.length = 0
  expect(await getProject(project.id)).toEqual({
    ok: false,
    error: { code: 'network_error', message: 'Couldn’t reach the Pipeline API. Check the connection.' },
  })
  expect(outcomes).toEqual(['no_answer'])
  await services.start()
  expect(must(await getProject(project.id)).name).toBe('Shop')
  expect(outcomes.at(-1)).toBe('answered')
})

test('what a person sends again because no answer came is there once, and twice when they mean it', async () => {
  await testServices()
  const { project } = await startedRun()
  const made = { stageNumber: 1, fileName: 'SPEC.md', contentType: 'text/markdown' }
  const { id } = must(await createArtifact(project.id, { ...made, producedByRunId: null, content: 'one' }))
  const comments = path`/artifacts/${id}/comments`
  const say = (text: string) => callOnce<{ id: string }>('POST', comments, { text })

  // Kept before the spy is set, because `lost` has to call the real function. Through
  // `globalThis.fetch` it would reach the spy instead.
  const arrives = globalThis.fetch
  // The request does arrive and is carried out; only its answer is lost. The caller can't tell
  // this from a request that never got there.
  const lost: typeof fetch = async (...request) => {
    await arrives(...request)
    throw new TypeError('The connection broke.')
  }
  // Only the next request is lost. After that the spy passes calls on to the real `fetch`, until
  // another `mockImplementationOnce`.
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(lost)
  onTestFinished(() => fetched.mockRestore())
  expect(await say('Who reads it?')).toMatchObject({ error: { code: 'network_error' } })
  // Another comment in between must not make the client forget that the first one is still
  // unanswered.
  must(await say('And when?'))
  must(await say('Who reads it?'))
  const texts = async () => must(await call<{ text: string }[]>('GET', comments)).map(({ text }) => text)
  expect(await texts()).toEqual(['Who reads it?', 'And when?'])
  // The repeat before this one was answered, which settles it. The same words are now a new
  // comment, the third.
  must(await say('Who reads it?'))
  expect(await texts()).toHaveLength(3)

  // Whoever has found it there and deleted it means it when they write it again.
  fetched.mockImplementationOnce(lost)
  // The fourth comment is on the service although the call failed. It is then read and deleted,
  // which leaves three. If the next attempt still passed for a repeat of the lost one, it would
  // add nothing and the total would stay at three.
  expect((await say('By when?')).ok).toBe(false)
  const found = must(await call<{ id: string }[]>('GET', comments)).at(-1)
  must(await call('DELETE', path`/comments/${found?.id ?? ''}`))
  must(await say('By when?'))
  expect(await texts()).toHaveLength(4)

  const at = (repositoryName: string) => ({ ...PRODUCT, source: { ...PRODUCT.source, repositoryName } })
  fetched.mockImplementationOnce(lost)
  expect(await createProject(at('acme/one'))).toMatchObject({ error: { code: 'network_error' } })
  must(await createProject(at('acme/two')))
  must(await createProject(at('acme/one')))
  // The project of `startedRun`, "acme/two", and "acme/one" once, though it was sent twice.
  expect(must(await listProjects())).toHaveLength(3)

  // The service ends right after, and the proxy before it says so.
  fetched.mockImplementationOnce(async (...request) => {
    await arrives(...request)
    return new Response('<h1>Bad Gateway</h1>', { status: 502 })
  })
  // Here an answer did come, so the code isn't "network_error". It still doesn't tell whether the
  // project was made, so sending it again must not make a second one.
  expect(await createProject(at('acme/three'))).toMatchObject({ error: { code: 'internal_error' } })
  must(await createProject(at('acme/three')))
  expect(must(await listProjects())).toHaveLength(4)
})

test('nothing is sent without a session, and what the service says passes through', async () => {
  const services = await testServices()
  expect(await getProject('prj_none')).toMatchObject({ ok: false, error: { code: 'not_found' } })
  expect(await createProject({ ...PRODUCT, name: ' ' })).toMatchObject({
    error: { code: 'validation_failed', data: { issues: [{ field: 'name' }] } },
  })
  services.signOut()
  const fetched = vi.spyOn(globalThis, 'fetch')
  onTestFinished(() => fetched.mockRestore())
  expect(await listProjects()).toMatchObject({
    error: { code: 'unauthorized', message: 'Your session expired. Sign in again.' },
  })
  // A sign-in source that fails is something else than having no session: its own message is
  // passed on, as a network error.
  setIdTokenSource(async () => Promise.reject(new Error('Can’t reach the Plovin sign-in service.')))
  expect(await listProjects()).toMatchObject({
    error: { code: 'network_error', message: 'Can’t reach the Plovin sign-in service.' },
  })
  expect(fetched).not.toHaveBeenCalled()
})

// A good status isn't enough: the second row has 200 and fails all the same, because its body
// isn't the service's JSON.
test.each([
  ['an error page', 500, '<h1>Down</h1>', 'The Pipeline API answered with an error (500).'],
  ['a page in place of an answer', 200, '<h1>Sign in</h1>', 'The Pipeline API answered with an error (200).'],
  ['no reason', 502, '', 'The Pipeline API answered with an error (502).'],
])('%s is a failure', async (_, status, body, message) => {
  await strangeService(() => ({ status, body }))
  expect(await call('POST', '/projects')).toEqual({ ok: false, error: { code: 'internal_error', message } })
})

test('what something on the way answers has changed nothing, and is nobody’s document', async () => {
  const json = { 'content-type': 'application/json' }
  // Valid JSON with status 200, but without `data`. Even a deletion, whose caller needs nothing
  // from the answer, must not take this for success.
  await strangeService(() => ({ body: '{"message":"Please sign in."}', headers: json }))
  const failed = { ok: false, error: { code: 'internal_error' } }
  expect(await call('DELETE', '/workspace/members/1')).toMatchObject(failed)

  // If the redirect were followed, "/login" would give a well-formed answer and the change would
  // seem to have been made. Two requests for two calls show that it isn't followed.
  const asked = await strangeService(({ path }) =>
    path === '/login'
      ? { body: '{"data":[]}', headers: json }
      : { status: 302, body: '', headers: { location: '/v1/login' } },
  )
  expect(await call('POST', '/workspace/members', {})).toMatchObject(failed)
  expect(await call('DELETE', '/workspace/members/1')).toMatchObject(failed)
  expect(asked).toHaveLength(2)

  // The service reads this variable anew for each answer, so assigning it below changes what the
  // same service sends.
  let headers: Record<string, string> = { 'content-type': 'text/html; charset=utf-8' }
  await strangeService(() => ({ body: '<h1>Sign in</h1>', headers }))
  expect(await getArtifactContentTagged('art_1')).toMatchObject(failed)
  expect(await getArtifactBytes('art_1')).toMatchObject(failed)
  expect(await streamBytes('/artifacts/art_1/content')).toMatchObject(failed)
  // A stage has made this one.
  headers = { ...headers, etag: '"art_1:1"' }
  expect(must(await getArtifactContentTagged('art_1')).content).toBe('<h1>Sign in</h1>')
})

test('a request that is swallowed on the way holds nobody up for long', async () => {
  let arrived = () => {}
  const asked = new Promise<void>(resolve => {
    arrived = resolve
  })
  await strangeService(() => {
    arrived()
    return new Promise(() => {})
  })
  // Only these two are faked. `performance.now` keeps real time, which is how the last line shows
  // that no real minute went by.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const answer = call('GET', '/projects')
  // The clock may move only once the request has arrived; moved earlier, it could miss a time
  // limit that hasn't been set yet.
  await asked
  const before = performance.now()
  vi.advanceTimersByTime(60_000)
  expect(await answer).toMatchObject({ ok: false, error: { code: 'network_error' } })
  expect(performance.now() - before).toBeLessThan(60_000)
})

test('an answer that breaks off is no answer', async () => {
  // The header promises 500 bytes and 8 come.
  await strangeService(() => ({ body: '{"data":', headers: { 'content-length': '500' } }))
  const expected = { ok: false, error: { code: 'network_error' } }
  expect(await call('GET', '/projects')).toMatchObject(expected)
  expect(await getArtifactContentTagged('art_1')).toMatchObject(expected)
})

test('no registered secret leaves in a request or comes back in an error', async () => {
  // The quotes and the line break are escaped in JSON, so a search for the secret in the finished
  // body would miss it. It has to be replaced in the strings themselves, nested ones included.
  const secret = 'hunter2-"and\nmore"'
  remember('DB_PASSWORD', secret)
  const error = { code: 'conflict', message: `It says ${secret} already.`, data: { was: [secret] } }
  const seen = await strangeService(() => ({ status: 409, body: JSON.stringify({ error }) }))
  const refused = await call('POST', '/runs/1/logs', { chunks: [{ text: `psql ${secret}`, deep: [secret] }] })
  expect(refused).toEqual({
    ok: false,
    error: {
      code: 'conflict',
      message: 'It says [redacted DB_PASSWORD] already.',
      data: { was: ['[redacted DB_PASSWORD]'] },
    },
  })
  expect(JSON.parse(seen[0]?.body ?? '')).toEqual({
    chunks: [{ text: 'psql [redacted DB_PASSWORD]', deep: ['[redacted DB_PASSWORD]'] }],
  })
})

test('an uploaded file and a text come back as they were, but for secrets', async () => {
  await testServices()
  const { project, run } = await startedRun()
  remember('API_KEY', 'sk-live-0123456789')
  // 0xff can't occur in UTF-8, so these bytes would not survive being read as text on the way.
  const image = new Uint8Array([0x89, 0x50, 0xff, 0x00, 0x0a])
  const blobId = must(await uploadBlob('logo.png', 'image/png', image))
  const about = { stageNumber: 1, producedByRunId: run.id }
  const logo = must(
    await createArtifact(project.id, { ...about, fileName: 'logo.png', contentType: 'image/png', blobId }),
  )
  expect(must(await getArtifactBytes(logo.id))).toEqual(image)

  const text = Buffer.from('key: sk-live-0123456789\n')
  const file = must(await uploadBlob('env.json', 'application/json', text))
  const spec = must(
    await createArtifact(project.id, {
      ...about,
      fileName: 'env.json',
      contentType: 'application/json',
      blobId: file,
    }),
  )
  const read = must(await getArtifactContentTagged(spec.id))
  expect(read.content).toBe('key: [redacted API_KEY]\n')

  // This content looks like an answer of the service with its `data`. It has to come back whole,
  // not unwrapped to "mine".
  const mine = { producedByRunId: null, content: '{"data":"mine"}' }
  must(await createArtifactVersion(spec.id, mine, { ifMatch: read.etag }))
  expect(must(await getArtifactContentTagged(spec.id)).content).toBe(mine.content)
  // The first new version has made the tag out of date, so the same request is now refused, even
  // with equal content.
  expect(await createArtifactVersion(spec.id, mine, { ifMatch: read.etag })).toMatchObject({
    error: { code: 'precondition_failed' },
  })
  expect(must(await getArtifacts(project.id))).toHaveLength(2)
})

test('a list of runs is asked for in pages, without what makes no sense', async () => {
  const seen = await strangeService(() => ({
    body: JSON.stringify({ data: [], meta: { page: { hasMore: true, nextCursor: 'c2' } } }),
  }))
  // The cast lets in a status that the type doesn't know; it is left out of the query.
  const status = ['done', 'unknown', 'failed'] as Run['status'][]
  // The limit is cut from 500 to 100, and stage 0 is dropped because stages count from 1. Below, 0
  // is raised to 1, and 10.5, not being a whole number, gives way to 50.
  expect(must(await listRuns({ limit: 500, stage: 0, iteration: 2, status, cursor: 'c1' }))).toEqual({
    runs: [],
    nextCursor: 'c2',
  })
  await listRuns({ limit: 0 })
  await listRuns({ limit: 10.5 })
  expect(seen.map(request => request.path)).toEqual([
    '/runs?limit=100&iteration=2&status=done&status=failed&cursor=c1',
    '/runs?limit=1',
    '/runs?limit=50',
  ])
})

test('reads wait at the gate, in the workspace that they were begun in', async () => {
  const seen = await strangeService(() => ({ body: '{"data":1}' }))
  let open = () => {}
  gateReads(() => new Promise(resolve => (open = resolve)))
  onTestFinished(() => {
    gateReads(null)
    holdWorkspace(null)
  })
  holdWorkspace('wks_one')
  // Not awaited, since it can't end before `open` is called. `send` and the PATCH pass the gate
  // meanwhile, hence two requests so far.
  const read = call('GET', '/me')
  must(await send('GET', '/runs/1'))
  must(await inWorkspace('wks_two', () => call('PATCH', '/runs/1', {})))
  expect(seen).toHaveLength(2)
  // Changed while the read still waits. It goes out third and nevertheless names "wks_one", the
  // workspace at the time of the call.
  holdWorkspace('wks_three')
  open()
  expect(must(await read)).toBe(1)
  expect(seen.map(request => request.headers['x-workspace-id'])).toEqual(['wks_one', 'wks_two', 'wks_one'])
  expect(activeWorkspaceId()).toBe('wks_three')
})

test('no id leads to another route', () => {
  // Escaping deals with the slash and the question mark but leaves dots alone. A segment of "." or
  // ".." would be resolved away when the URL is parsed and so lead to another route; it becomes
  // "-".
  expect(path`/projects/${'a/b?c'}/backlog/${'..'}`).toBe('/projects/a%2Fb%3Fc/backlog/-')
  expect(new URL(config().pipelineApiUrl + path`/projects/${'.'}`).pathname).toMatch(/\/projects\/-$/)
})
