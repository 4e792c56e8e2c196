/*
 * Exercises the file channels of the pipeline through its registered handlers: picking and
 * uploading a new version, downloading one artifact, a diff or all of them, and telling who made a
 * version. Tests queue answers for the fake shell's dialogs in the order in which the dialogs will
 * open, then ask a channel and look at both the result and the disk. Most work on a project from
 * `withProject`, against the services that `testScreens` starts. Failures of the network are
 * staged by wrapping `fetch` or by stopping the services. Two arrays at module level link the
 * tests to the registered stage driver and outlive a single test.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { nameSlug } from '../../../common/texts'
import type { WorkItem } from '../../core/work-guard'
import { openPullRequest } from '../../git/github'
import { testGitHub } from '../../git/github/for-tests'
import {
  appendRunLogs,
  createArtifact,
  createArtifactVersion,
  driveMark,
  endDrive,
  inDrive,
  patchRun,
  startRun,
  uploadBlob,
} from '../../session'
import { must } from '../../session/for-tests'
import { shop, testScreens } from '../for-tests'
import { registerPipelineHandlers } from '../handlers'
import { registerStage, type StageDriver } from '../stage-drivers'
import { safeName } from './names'

/**
 * The driver hands out this very array, so a test makes a stage look busy by pushing to it. It has
 * to be emptied in place afterwards, or later uploads to that stage are refused.
 */
const work: WorkItem[] = []
/**
 * Collects the project ids for which the driver was asked to reload. Nothing empties it between
 * tests, so the exact comparison in the first test holds because no upload has come before it.
 */
const reloaded: string[] = []
const idleDriver = () => {
  const driver = {
    running: () => work,
    state: (id: string) => reloaded.push(id),
    onState() {},
    cancelAll() {},
    leave() {},
  }
  registerStage('features', driver as unknown as StageDriver<'features'>)
}

/**
 * Starts the services, registers the handlers and then the idle driver, and creates a project
 * through the same channel that the screens use.
 */
async function withProject(name?: string) {
  const screens = await testScreens(registerPipelineHandlers, idleDriver)
  const { ask, userData, shell } = screens
  const { id } = await shop(ask, name)
  const downloads = shell.app.path('downloads')
  // Without `recursive`, this throws if the folder exists already. The tests that compare the
  // complete listing of downloads rely on starting with an empty one.
  mkdirSync(downloads)
  const artifact = async (
    fileName: string,
    contentType: string,
    content: string | Uint8Array,
    stageNumber = 2,
    producedByRunId: string | null = null,
  ) => {
    // Text travels inside the request for the artifact. Bytes are stored as a blob first, and the
    // artifact then refers to its id.
    const made =
      typeof content === 'string'
        ? { content }
        : { blobId: must(await uploadBlob(fileName, contentType, content)) }
    return must(await createArtifact(id, { stageNumber, fileName, contentType, producedByRunId, ...made }))
  }
  // Answers the open dialog with a real file. The token stands for the path, and the bytes are
  // read at upload, so picking the same name again also changes what an earlier token would
  // upload.
  const picks = async (name: string, content: string | Uint8Array) => {
    const path = join(userData, name)
    writeFileSync(path, content)
    shell.answers.push([path])
    return ask('pipeline:pick-artifact-file')
  }
  return { ...screens, id, downloads, artifact, picks }
}

test('a text goes in as a new version, is compared with the old one, and comes out again', async () => {
  const { ask, shell, id, downloads, artifact, picks } = await withProject()
  const notes = await artifact('notes.md', 'text/markdown', 'one\ntwo\n')
  // Extensions are compared in lower case, so `.MD` may replace `.md`. The size counts line
  // breaks: 3 + 1 + 5 + 1 = 10 bytes.
  const pick = must(await picks('mine.MD', 'one\nthree\n'))!
  expect(pick).toMatchObject({ name: 'mine.MD', sizeBytes: 10 })
  // A note of blanks is empty once trimmed, so the version gets the default note that is checked
  // below.
  const input = { file: pick.token, note: '   ' }
  expect(must(await ask('pipeline:upload-artifact-version', notes.id, input))).toMatchObject({
    currentVersion: 2,
    producedByRunId: null,
  })
  expect(reloaded).toEqual([id])
  expect(must(await ask('pipeline:get-artifact-versions', notes.id))[0]?.note).toBe('Uploaded by hand')
  // A successful upload drops its token, so the same input can't store the file twice.
  expect(await ask('pipeline:upload-artifact-version', notes.id, input)).toMatchObject({
    error: { code: 'invalid_file', message: 'Choose the file again.' },
  })

  // One answer for each of the three save dialogs below, in order. The null stands for a dialog
  // that the user closes.
  shell.answers.push(join(downloads, 'saved.md'), join(downloads, 'changes.diff'), null)
  must(await ask('pipeline:download-artifact', notes.id))
  expect(readFileSync(join(downloads, 'saved.md'), 'utf8')).toBe('one\nthree\n')
  must(await ask('pipeline:download-artifact-diff', notes.id, 1, 2))
  expect(readFileSync(join(downloads, 'changes.diff'), 'utf8')).toContain('-two\n+three\n')
  expect(shell.done).toEqual([`reveal ${downloads}/saved.md`, `reveal ${downloads}/changes.diff`])
  expect(must(await ask('pipeline:download-artifact', notes.id))).toBeNull()
  expect(await ask('pipeline:download-artifact-diff', notes.id, 1.5, 2)).toMatchObject({
    error: { code: 'validation_failed', message: 'Pick two versions.' },
  })
  // The listing includes hidden files, so a leftover `.part` file from `writeWhole` would show up
  // here too.
  expect(readdirSync(downloads).sort()).toEqual(['changes.diff', 'saved.md'])
})

test('pictures, texts that are none, and files of 50 MB keep every byte', async () => {
  const { ask, shell, downloads, artifact, picks } = await withProject()
  const png = randomBytes(30_000)
  const logo = await artifact('logo.png', 'image/png', png.subarray(0, 10))
  // 0x41 can't continue the sequence that 0xf0 opens, so this isn't valid UTF-8. `storeContent`
  // must therefore send it as a blob despite its text type: turned into a string, the broken bytes
  // would be replaced.
  const broken = Buffer.from([0xf0, 0x9f, 0x98, 0x41])
  const text = await artifact('notes.md', 'text/markdown', 'fine')
  const design = await artifact('design.pen', 'application/octet-stream', 'old')
  for (const [made, content] of [
    [logo, png],
    [text, broken],
  ] as const) {
    const pick = must(await picks(made.fileName, content))!
    must(await ask('pipeline:upload-artifact-version', made.id, { file: pick.token }))
  }
  // This is above the 20 MB that `pickFile` accepts, so the version is made directly through the
  // session, and just the download goes through a channel.
  const large = randomBytes(50 * 1024 * 1024)
  const blobId = must(await uploadBlob('design.pen', design.contentType, large))
  must(await createArtifactVersion(design.id, { producedByRunId: null, blobId }))

  const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')
  for (const [made, content] of [
    [logo, png],
    [text, broken],
    [design, large],
  ] as const) {
    const path = join(downloads, made.fileName)
    shell.answers.push(path)
    must(await ask('pipeline:download-artifact', made.id))
    expect(digest(readFileSync(path))).toBe(digest(content))
  }
  expect(must(await ask('pipeline:get-artifact-diff', design.id, 1, 2))).toEqual({ patch: '' })
  // With a path waiting, a dialog that opened after all would leave a file, which the last check
  // would find.
  shell.answers.push(join(downloads, 'empty.diff'))
  expect(await ask('pipeline:download-artifact-diff', design.id, 1, 2)).toMatchObject({
    error: { message: 'v1 and v2 can’t be compared line by line.' },
  })
  expect(readdirSync(downloads)).not.toContain('empty.diff')
})

test('a version that a colleague saved meanwhile is replaced only by somebody who knows of it', async () => {
  const { ask, artifact, picks } = await withProject()
  const notes = await artifact('notes.md', 'text/markdown', 'one')
  const { token: file } = must(await picks('notes.md', 'mine'))!
  must(await createArtifactVersion(notes.id, { producedByRunId: null, content: 'theirs' }))
  const upload = (replaces: number) => ask('pipeline:upload-artifact-version', notes.id, { file, replaces })
  // The user saw v1, but v2 is there by now. The refusal carries the current version and keeps the
  // token, so the same pick succeeds once `replaces` is 2.
  expect(await upload(1)).toMatchObject({ error: { code: 'conflict', data: { currentVersion: 2 } } })
  expect(must(await upload(2)).currentVersion).toBe(3)

  const again = must(await picks('notes.md', 'mine'))!
  // A second artifact of the same name in the same stage supersedes the first. The old id then
  // takes no more uploads, whatever version is named.
  await artifact('notes.md', 'text/markdown', 'made anew')
  expect(await ask('pipeline:upload-artifact-version', notes.id, { file: again.token })).toMatchObject({
    error: { code: 'invalid_state', message: expect.stringContaining('has made a new notes.md') },
  })
})

// The two types take the two ways through `storeContent`: short text goes inline, everything else
// as a blob. A repeated upload has to reuse either kind of content.
test.each([
  ['text/markdown', 'notes.md'],
  ['application/octet-stream', 'design.pen'],
])('an upload of %s whose answer was lost is no colleague’s', async (type, name) => {
  const { ask, artifact, picks } = await withProject()
  const { id } = await artifact(name, type, 'one')
  const { token: file } = must(await picks(name, 'mine'))!
  const upload = () => ask('pipeline:upload-artifact-version', id, { file, replaces: 1 })
  // The real function is kept before the spy takes its place; calling `globalThis.fetch` inside
  // the mock would call the mock again.
  const arrives = globalThis.fetch
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    const answer = await arrives(...request)
    // The request has been answered by now, so the service has stored v2 while the app sees a
    // broken connection.
    if (String(request[0]).endsWith('/versions')) throw new TypeError('The connection broke.')
    return answer
  })
  expect(await upload()).toMatchObject({ error: { code: 'network_error' } })
  fetched.mockRestore()
  // The artifact is at v2 and `replaces` is still 1, which would normally be a conflict. The pick
  // remembers the unanswered upload under the same artifact, replaced version and digest, so it is
  // sent again with the same content and adds no v3.
  expect(must(await upload()).currentVersion).toBe(2)
  expect(must(await ask('pipeline:get-artifact-versions', id))).toHaveLength(2)
})

test('a download that fails leaves the file that was there', async () => {
  const { ask, shell, stop, start, downloads, artifact } = await withProject()
  const notes = await artifact('notes.md', 'text/markdown', 'new')
  const path = join(downloads, 'notes.md')
  writeFileSync(path, 'old')
  const { save } = shell.dialogs
  // `saveAs` fetches the content after the dialog has been answered. Stopping the services inside
  // the dialog makes exactly that fetch fail, when the target is already chosen.
  shell.dialogs.save = async (...question) => {
    await stop()
    return save(...question)
  }
  shell.answers.push(path)
  expect(await ask('pipeline:download-artifact', notes.id)).toMatchObject({
    error: { code: 'network_error' },
  })
  expect(readdirSync(downloads)).toEqual(['notes.md'])
  expect(readFileSync(path, 'utf8')).toBe('old')
  await start()

  // The wrapped dialog would stop the services again, and the missing folder would not be what
  // fails.
  shell.dialogs.save = save
  shell.answers.push(join(downloads, 'none', 'notes.md'))
  expect(await ask('pipeline:download-artifact', notes.id)).toMatchObject({
    error: { code: 'save_failed', message: 'Couldn’t save notes.md: That folder doesn’t exist.' },
  })
})

test('all artifacts go into a folder for each stage, and none out of it', async () => {
  const { ask, shell, id, downloads, artifact } = await withProject('Café Ñandú!')
  expect(await ask('pipeline:download-all-artifacts', id)).toMatchObject({ error: { code: 'invalid_state' } })
  await artifact('styles.md', 'text/markdown', 'superseded', 3)
  await artifact('styles.md', 'text/markdown', 'blue', 3)
  // Without their folders, this name and the next both become `x.md`, so they must be told apart
  // within one stage. The third consists of dots alone and falls back to the artifact's id.
  await artifact('../../x.md', 'text/markdown', 'outside')
  await artifact('a/x.md', 'text/markdown', 'inside')
  const dots = await artifact('..', 'text/markdown', 'dots')
  shell.answers.push(downloads, downloads)
  must(await ask('pipeline:download-all-artifacts', id))
  const target = join(downloads, 'cafe-nandu-artifacts')
  expect(readdirSync(downloads)).toEqual(['cafe-nandu-artifacts'])
  expect(readFileSync(join(target, '03-visual-identity', 'styles.md'), 'utf8')).toBe('blue')
  const features = join(target, '02-features')
  expect(readdirSync(features)).toHaveLength(3)
  expect(readFileSync(join(features, dots.id), 'utf8')).toBe('dots')

  writeFileSync(join(features, 'x.md'), 'mine')
  const broken = await artifact('broken.md', 'text/markdown', 'broken')
  const arrives = globalThis.fetch
  const fetched = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((...request) =>
      String(request[0]).includes(`${broken.id}/content`)
        ? Promise.reject(new TypeError('The connection broke.'))
        : arrives(...request),
    )
  // Five artifacts are current: `styles.md` once, the two called `x.md`, the dots and `broken.md`.
  // One fails, so four are saved, in a second folder because the first one exists.
  expect(await ask('pipeline:download-all-artifacts', id)).toMatchObject({
    error: {
      code: 'partial',
      message: expect.stringMatching(
        /^Saved 4 of 5 artifacts to .*cafe-nandu-artifacts 2\. Missing: broken.md \(/,
      ),
    },
  })

  // Where nothing arrives, no empty folder stays either.
  const before = readdirSync(downloads)
  fetched.mockImplementation((...request) =>
    String(request[0]).endsWith('/content')
      ? Promise.reject(new TypeError('The connection broke.'))
      : arrives(...request),
  )
  shell.answers.push(downloads)
  expect(await ask('pipeline:download-all-artifacts', id)).toMatchObject({ error: { code: 'save_failed' } })
  expect(readdirSync(downloads)).toEqual(before)
  fetched.mockRestore()
  // What people have written there since the first time stays.
  expect(readFileSync(join(features, 'x.md'), 'utf8')).toBe('mine')
  // Seen from the project's folder, `../../x.md` would lead here.
  expect(existsSync(join(downloads, '..', 'x.md'))).toBe(false)
})

test('what doesn’t fit, or comes while the stage works, isn’t uploaded', async () => {
  const { ask, id, artifact, picks, shell, userData } = await withProject()
  const notes = await artifact('notes.md', 'text/markdown', 'one')
  const refusal = async (answer: Promise<{ ok: boolean }>) => {
    const { ok, error } = (await answer) as { ok: boolean; error?: { code: string; message: string } }
    return ok || [error?.code, error?.message]
  }
  expect(await refusal(picks('empty.md', ''))).toEqual(['invalid_file', 'The file is empty.'])
  // The limit itself is allowed: 20 * 1024 * 1024 bytes pass, and one byte more is refused.
  const most = Buffer.alloc(20 * 1024 * 1024)
  expect(await refusal(picks('most.md', most))).toBe(true)
  expect(await refusal(picks('more.md', Buffer.concat([most, Buffer.alloc(1)])))).toEqual([
    'payload_too_large',
    'Files up to 20 MB can be uploaded.',
  ])
  shell.answers.push([userData])
  expect(await refusal(ask('pipeline:pick-artifact-file'))).toEqual(['invalid_file', 'Pick a file.'])

  const upload = async (name: string) => {
    const file = must(await picks(name, 'two'))!.token
    return ask('pipeline:upload-artifact-version', notes.id, { file })
  }
  expect(await refusal(upload('notes.txt'))).toEqual([
    'invalid_file',
    'Pick a .md file: notes.md keeps its name and type.',
  ])
  // The service knows nothing of this work. `uploadVersion` finds it through the driver and treats
  // the stage as running.
  work.push({ projectId: id, project: null, stage: 2 })
  expect(await refusal(upload('notes.md'))).toEqual([
    'busy',
    'Stage 02 is working right now. Upload once it stops.',
  ])
  work.length = 0
  const spec = await artifact('SPEC.md', 'text/markdown', 'one', 1)
  const run = must(await startRun(id, 1, { trigger: 'user', device: 'here' }))
  // This time the refusal comes from the stage's state at the service, with no work on this
  // computer: the run has ended its drive waiting for answers.
  await inDrive(driveMark(run), async () => {
    must(await patchRun(run.id, { status: 'running' }))
    must(await endDrive(run.id, 'Your answers'))
  })
  const { token: file } = must(await picks('SPEC.md', 'two'))!
  expect(await refusal(ask('pipeline:upload-artifact-version', spec.id, { file }))).toEqual([
    'busy',
    'Stage 01 waits for your answers. Upload after that.',
  ])

  const first = must(await picks('a.md', 'a'))!
  // Picks are kept in limited number. After ten more, the first token is unknown, though its file
  // still exists.
  for (let i = 0; i < 10; i++) must(await picks('b.md', 'b'))
  expect(await refusal(ask('pipeline:upload-artifact-version', notes.id, { file: first.token }))).toEqual([
    'invalid_file',
    'Choose the file again.',
  ])
})

test('the agent behind each version is told from the log of its run', async () => {
  const { ask, id, artifact } = await withProject()
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  const event = (value: object) => `plovin:event ${JSON.stringify(value)}`
  // Read in order: ChatGPT, then a broken line that changes nothing, then OpenCode by its model. A
  // session that names nobody keeps the previous agent, and a `turn` isn't considered, so the
  // result is `opencode`, not `gemini`.
  const lines = [
    event({ type: 'session', engine: 'chatgpt' }),
    'plovin:event {broken',
    event({ type: 'session', model: 'OpenCode · qwen3' }),
    event({ type: 'session' }),
    event({ type: 'turn', engine: 'gemini' }),
  ]
  const ts = new Date().toISOString()
  must(
    await appendRunLogs(
      run.id,
      lines.map(text => ({ stream: 'system' as const, text, ts })),
    ),
  )
  const spec = await artifact('SPEC.md', 'text/markdown', 'one', 1, run.id)
  const mine = await artifact('mine.md', 'text/markdown', 'one', 1, run.id)
  // The artifact itself still names the run behind v1, so from v2 on the producer has to come from
  // the list of versions.
  must(await createArtifactVersion(mine.id, { producedByRunId: null, content: 'two' }))
  const asked = ask('pipeline:artifact-producers', id, [spec.id, mine.id, 'art_none'])
  expect(must(await asked)).toEqual({
    [spec.id]: { runId: run.id, engine: 'opencode' },
    [mine.id]: { runId: null, engine: null },
  })
})

test('the changes of a pull request are saved, of nothing but a pull request on GitHub', async () => {
  const github = await testGitHub()
  registerPipelineHandlers()
  const ask = (url: string) => github.shell.ask('pipeline:download-pull-request-diff', url)
  const repository = await github.addRepository('acme/shop')
  await repository.commit({ 'a.txt': 'a' }, { branch: 'phase' })
  must(
    await openPullRequest('acme/shop', { title: 'One', body: '', head: 'phase', base: 'main', draft: false }),
  )

  const path = join(github.folder, 'changes.diff')
  github.shell.answers.push(path, path)
  expect(await ask(' https://github.com/acme/shop/pull/1/ ')).toEqual({ ok: true, data: path })
  expect(readFileSync(path, 'utf8')).toContain('+++ b/a.txt')
  expect(await ask('https://github.com/acme/shop/pull/2')).toMatchObject({ error: { code: 'github_error' } })
  // The whole address has to match: a query, a page below the pull request, another host or text
  // in front is refused. Blanks around it and a slash at the end were accepted above.
  for (const url of [
    'https://github.com/acme/shop/pull/12?w=1',
    'https://github.com/acme/shop/pull/12/files',
    'https://github.example.com/acme/shop/pull/12',
    'see https://github.com/acme/shop/pull/12',
  ]) {
    expect(await ask(url)).toMatchObject({
      error: { message: 'Only GitHub pull requests can be downloaded.' },
    })
  }
})

test('names of files and folders', () => {
  expect(nameSlug('Café Ñandú!', 'project')).toBe('cafe-nandu')
  expect(nameSlug('★★', 'project')).toBe('project')
  // The cut comes after blanks have become hyphens: 47 letters and one hyphen make 48 characters,
  // and the hyphen at the end stays.
  expect(nameSlug(`${'a'.repeat(47)} b`, 'project')).toBe(`${'a'.repeat(47)}-`)
})

// In the first row the backslash counts as a folder, leaving `b: c.md `; the colon becomes a
// hyphen and the blank at the end goes. The last row shows that the invisible joiner within an
// emoji is kept, unlike the sign that turns the direction of writing.
test.each([
  ['a\\b: c.md ', 'b- c.md'],
  ['Why? "<A>"\n.md', 'Why- --A---.md'],
  ['..', 'artifact'],
  ['dir/', 'dir'],
  ['/', 'artifact'],
  ['photo\u202Egnp.exe', 'photo-gnp.exe'],
  ['👩‍💻.png', '👩‍💻.png'],
])('a file called %j is saved as %j', (name, safe) => expect(safeName(name, 'artifact')).toBe(safe))
