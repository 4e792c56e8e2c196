/*
 * Runs an outbox against a test service that can be stopped and started, and looks at both ends:
 * the log lines that the service has stored, and the file in which the rest waits. `testRun`
 * prepares a user, a run and its outbox. Where a failure must hit one particular request, `fetch`
 * is replaced for a while. `afterCrash` reads the file as a new process would, which shows whether
 * memory and disk still agree.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createProject, getAllRunLogs, getRun, startRun } from '..'
import { must, testServices } from '../for-tests'
import { path } from '../service/client'
import { holdWorkspace } from '../workspace/active'
import { outboxOf, sendLeft } from './outbox'

const chunk = (text: string) => ({ stream: 'system' as const, text, ts: '' })

/**
 * The user must be held before `outboxOf` is called, since a box belongs for good to the user who
 * was active when it was opened, and its file lies in that user's folder.
 */
async function testRun() {
  const t = await testServices()
  holdWorkspace(null, 'usr_ines')
  const source = {
    mode: 'create',
    repositoryName: 'acme/shop',
    repositoryUrl: 'https://example.com/shop',
  } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell', source }))
  const run = must(await startRun(project.id, 1, { trigger: 'user' }))
  const file = join(t.userData, 'outbox', 'usr_ines', `${project.id}-1.jsonl`)
  const texts = async () => must(await getAllRunLogs(run.id)).map(({ text }) => text)
  return { ...t, project, run, file, texts, box: outboxOf(project.id, 1) }
}

test('what is said offline waits on disk, and arrives in order and once', async () => {
  const { box, run, file, texts, stop, start } = await testRun()
  box.log(run.id, [chunk('one')])
  await box.delivered()
  expect(existsSync(file)).toBe(false)

  await stop()
  box.log(run.id, [chunk('two')])
  box.post({ method: 'PATCH', path: path`/runs/${run.id}`, body: { status: 'failed' } })
  box.log(run.id, [chunk('three')])
  // `flush` ends at the first failure, so it can be awaited offline. `delivered` would wait until
  // the service is back.
  await box.flush()
  expect(box.unsent().flatMap(({ chunks }) => chunks.map(({ text }) => text))).toEqual(['two', 'three'])
  // An entry begins with its line break, so the text is trimmed before it is split. Two logs and
  // one request make three lines.
  expect(readFileSync(file, 'utf8').trim().split('\n')).toHaveLength(3)

  await start()
  await box.flush()
  expect(await texts()).toEqual(['one', 'two', 'three'])
  expect(must(await getRun(run.id)).status).toBe('failed')
  expect(existsSync(file)).toBe(false)
})

test('an answer that is lost doesn’t write a line twice', async () => {
  const { box, run, texts } = await testRun()
  const { fetch } = globalThis
  let lost = 0
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const response = await fetch(url, init)
    // The service has stored the lines by now; only its first answer to `/logs` is lost. `lost++`
    // gives 0 then, and lets later answers through.
    if (!String(url).endsWith('/logs') || lost++) return response
    throw new TypeError('fetch failed')
  })
  box.log(run.id, [chunk('one')])
  await box.flush()
  expect(box.unsent()).toHaveLength(1)
  // The unanswered batch must be repeated without this line. The key is a hash over the entries of
  // a batch, so "one" and "two" together would have a new key, and "one" would be stored twice.
  box.log(run.id, [chunk('two')])
  await box.flush()
  broken.mockRestore()
  expect(await texts()).toEqual(['one', 'two'])
})

test.each([
  ['usual', 1024 * 1024],
  ['strict', 50_000],
])('what piled up offline gets through a proxy with a %s limit', async (_, most) => {
  const { box, run, texts, stop, start } = await testRun()
  await stop()
  // The quotes and umlauts take 12 bytes for 5 characters, so a limit counted in characters would
  // come out too low.
  const lines = Array.from({ length: 12_000 }, (_, at) => `${at} “üéß” ${'.'.repeat(60)}`)
  // Makes twelve entries of 1000 lines. The dots alone are 60,000 bytes an entry, so under the
  // strict limit fewer entries in a batch aren't enough: single entries have to be halved too.
  for (let at = 0; at < lines.length; at += 1000) box.log(run.id, lines.slice(at, at + 1000).map(chunk))
  await box.flush()
  await start()
  const { fetch } = globalThis
  const proxied = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const tooLarge = Buffer.byteLength(String(init?.body ?? '')) > most
    return tooLarge
      ? new Response('<h1>413 Request Entity Too Large</h1>', { status: 413 })
      : fetch(url, init)
  })
  await box.flush()
  proxied.mockRestore()
  expect(await texts()).toEqual(lines)
})

test('a crash between two parts of what was too large repeats none', async () => {
  const { box, run, project, file, stop, start } = await testRun()
  await stop()
  box.log(run.id, ['one', 'two', 'three'].map(chunk))
  await box.flush()
  await start()
  const { fetch } = globalThis
  const proxied = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const body = String(init?.body ?? '')
    // The one entry of three lines is refused whole and halved into "one", "two" and "three", as
    // the first half gets the odd line. The first half arrives, the second fails.
    if (body.includes('one') && body.includes('three')) return new Response('too large', { status: 413 })
    if (body.includes('three')) throw new TypeError('fetch failed')
    return fetch(url, init)
  })
  await box.flush()
  proxied.mockRestore()
  // The file now holds the entry, a `halved` line and `told: 1`. Without the `halved` line, `told:
  // 1` would cross out the whole entry, and "three" would be lost.
  expect(afterCrash(project.id, file)).toEqual(['three'])
})

test('what the service refuses for good doesn’t hold up the rest, and nobody sends another’s words', async () => {
  const { box, run, project, texts, file, userData } = await testRun()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Lines for different runs never share a batch, so this refusal costs only its own line. A
  // refused entry leaves the outbox like one that has arrived, which lets `delivered` end.
  box.log('run_gone', [chunk('lost')])
  box.log(run.id, [chunk('one')])
  await box.delivered()
  expect(await texts()).toEqual(['one'])

  holdWorkspace(null, 'usr_jonas')
  // The box is still Ines's: the line is kept in her file, but nothing is sent while Jonas is
  // signed in.
  box.log(run.id, [chunk('Ines’s')])
  await box.flush()
  expect(await texts()).toEqual(['one'])
  expect(outboxOf(project.id, 1)).not.toBe(box)
  // Opening a box writes nothing. Jonas gets a folder only once something is added to a box of
  // his.
  expect(readdirSync(join(userData, 'outbox'))).toEqual(['usr_ines'])
  holdWorkspace(null, 'usr_ines')
  await box.flush()
  expect(await texts()).toEqual(['one', 'Ines’s'])
  expect(existsSync(file)).toBe(false)
})

test('a file that a crash has cut off gives its whole lines', async () => {
  const { run, project, userData, stop } = await testRun()
  await stop()
  const other = join(userData, 'outbox', 'usr_ines', `${project.id}-2.jsonl`)
  // The folder is made with the first entry that is added, and `writeFileSync` below needs it.
  outboxOf(project.id, 1).log(run.id, [chunk('makes the folder')])
  writeFileSync(
    other,
    `${JSON.stringify({ key: 'a', log: { run: run.id, chunks: [chunk('whole')] } })}\n{"key":"b","lo`,
  )
  expect(outboxOf(project.id, 2).unsent()).toMatchObject([{ chunks: [{ text: 'whole' }] }])
  // The box read its file when it was opened above. This entry starts with a line break, which
  // keeps it apart from the cut-off line; glued to it, neither could be read.
  outboxOf(project.id, 2).log(run.id, [chunk('next')])
  expect(afterCrash(project.id, other)).toEqual(['whole', 'next'])
})

test('what has arrived before a crash isn’t sent again after it', async () => {
  const { box, run, project, file, texts, stop, start } = await testRun()
  await stop()
  box.log(run.id, [chunk('one')])
  box.post({ method: 'PATCH', path: path`/runs/${run.id}`, body: { status: 'failed' } })
  box.log(run.id, [chunk('two')])
  await box.flush()
  await start()
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (init?.method === 'PATCH') throw new TypeError('fetch failed')
    return fetch(url, init)
  })
  await box.flush()
  broken.mockRestore()
  expect(await texts()).toEqual(['one'])
  // "one" was crossed out by `told: 1`. The failed request still waits before "two", but `unsent`
  // lists only log lines.
  expect(afterCrash(project.id, file)).toEqual(['two'])
})

test('what an earlier process has left arrives without anybody opening its stage', async () => {
  const { run, project, texts, userData } = await testRun()
  const left = (user: string, text: string) => {
    const file = join(userData, 'outbox', user, `${project.id}-3.jsonl`)
    mkdirSync(dirname(file), { recursive: true })
    const log = { run: run.id, chunks: [chunk(text)] }
    // Written by hand, because `outboxOf` would open a box in this process, and then `sendLeft`
    // would have nothing to discover.
    writeFileSync(file, `\n${JSON.stringify({ key: text, workspaceId: null, drive: null, log })}`)
    return file
  }
  const own = left('usr_ines', 'Ines’s')
  const others = left('usr_jonas', 'Jonas’s')
  sendLeft()
  // `sendLeft` gives nothing to wait for. The file goes only after the service has answered, so
  // its lines can be read once it is gone.
  await expect.poll(() => existsSync(own)).toBe(false)
  expect(await texts()).toEqual(['Ines’s'])
  expect(existsSync(others)).toBe(true)
})

test('what a full disk has kept out of the file takes nothing else out of it', async () => {
  const { box, run, project, file, stop, start } = await testRun()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await stop()
  // Nothing can be added to it.
  mkdirSync(file, { recursive: true })
  // The path is a folder now, so this request is kept in memory only. Once the folder is gone,
  // "one" does reach the file, which then lacks the older entry.
  box.post({ method: 'PATCH', path: path`/runs/${run.id}`, body: { status: 'failed' } })
  rmdirSync(file)
  box.log(run.id, [chunk('one')])
  await box.flush()
  await start()
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (String(url).endsWith('/logs')) throw new TypeError('fetch failed')
    return fetch(url, init)
  })
  await box.flush()
  broken.mockRestore()
  expect(must(await getRun(run.id)).status).toBe('failed')
  // When the request has arrived, the file is written anew with what is left. An added `told: 1`
  // would have crossed out "one", the only entry in there.
  expect(afterCrash(project.id, file)).toEqual(['one'])
})

/** The lines that another process finds in the file. */
function afterCrash(projectId: string, file: string): string[] {
  // Under its own name the file would give the box that is already open, with its entries from
  // memory. Stage 9 has no box yet, so the copy is read from disk; a second call for the same
  // project would get the box of the first.
  copyFileSync(file, file.replace(/-\d+\.jsonl$/, '-9.jsonl'))
  return outboxOf(projectId, 9)
    .unsent()
    .flatMap(({ chunks }) => chunks.map(({ text }) => text))
}
