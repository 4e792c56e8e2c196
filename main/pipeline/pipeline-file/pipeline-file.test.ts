/*
 * Exercises the comparison between a project's pipeline and its file on the base branch, asking
 * through the handlers that the screens use. A test takes a project with checkout and remote from
 * versionedProject, changes the file through edit or the project through switchTemplate, and calls
 * compare. It then looks at the returned state, at the commits in the git repositories and at the
 * events that told collects. The last test builds its own setting, since it needs pull requests
 * and thus a double of GitHub.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { mergePullRequest as mergeOnPage } from '../../../test/doubles/github/pull-requests'
import { config, setConfig } from '../../core/config'
import { ensureCheckout } from '../../git'
import { gitProject, workTree } from '../../git/for-tests'
import { testGitHub } from '../../git/github/for-tests'
import { registerReposHandlers } from '../../git/repositories/handlers'
import { setCloneRoot } from '../../git/repositories/settings'
import {
  approveStage,
  driveMark,
  inDrive,
  patchRun,
  registerWorkspaceHandlers,
  startRun,
} from '../../session'
import { must, strangeService } from '../../session/for-tests'
import type { ProjectSource, Run, TemplateInput } from '../../session/records'
import { shop, testScreens } from '../for-tests'
import { registerPipelineHandlers } from '../handlers'
import { registerTemplatesHandlers } from '../templates/templates'
import { registerPipelineFileHandlers } from './handlers'
import type { PipelineFileState } from './records'

/**
 * Written out rather than taken from PIPELINE_FILE_PATH, so that a changed path makes these tests
 * fail.
 */
const FILE = '.vask/pipeline.yaml'

/** A project of the pipeline service, with its checkout and the remote. */
async function versionedProject(mode?: ProjectSource) {
  const screens = await testScreens(
    registerWorkspaceHandlers,
    registerPipelineHandlers,
    registerPipelineFileHandlers,
    registerTemplatesHandlers,
  )
  const { ask, pushed } = screens
  must(await ask('workspace:resolve'))
  const project = await shop(ask, undefined, mode)
  const repository = gitProject()
  const colleague = repository.colleague()
  // With `refresh` false the last known state will do, and asking again then publishes no further
  // events.
  const compare = async (refresh = true) =>
    must(await ask('pipeline:pipeline-file-state', project.id, refresh))
  return {
    ...screens,
    id: project.id,
    repository,
    compare,
    names: async () => must(await ask('pipeline:get-stages', project.id)).map(({ name }) => name),
    /** Somebody changes the file and pushes it. */
    edit(change: (text: string) => string) {
      // The application pushes to the same branch, so without this pull the colleague's push would
      // be refused as out of date.
      colleague.git('pull', '--quiet')
      colleague.commit(FILE, change(colleague.read(FILE)))
      colleague.git('push', '--quiet')
    },
    /** The project goes on with another template, of two stages. */
    async switchTemplate() {
      // Two stages against the ten of the first template, so a plan between them shows up in the
      // stage count too.
      const stages = [
        { kind: 'premise', name: 'Idea' },
        { kind: 'features', name: 'Plans' },
      ]
      const { id } = must(await ask('templates:create', { name: 'Short', stages } as TemplateInput))
      const { version } = must(await ask('templates:publish', id))
      must(await ask('pipeline:apply-template-switch', project.id, id, version))
    },
    /** What the screens were told. */
    told: () => pushed('pipeline:pipeline-file-event') as PipelineFileState[],
  }
}

/**
 * Replaces the first match alone, which belongs to the second stage: its name is at index 1 of
 * `names`.
 */
const renamed = (text: string) => text.replace('name: Features', 'name: Wishes')

test('the file is compared also when the stage that led to it has been stopped since', async () => {
  const { id, compare } = await versionedProject()
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  // The mark carries a made-up drive number, so the service would refuse requests sent under it.
  // The comparison succeeds because syncNow calls runSync within inDrive(null), which leaves the
  // mark behind.
  const state = await inDrive(driveMark({ ...run, drive: { number: 7 } } as Run), () => compare())
  expect(state).toMatchObject({ status: 'in_sync', error: null })
})

test('the project’s pipeline is written onto the base branch, past whatever the user is doing', async () => {
  const { id, repository, compare, told } = await versionedProject()
  // One change stays unstaged and one is staged, since a commit made in the ordinary way could
  // sweep up the second.
  repository.write('README.md', 'Half a thought\n')
  repository.write('idea.md', 'Staged\n')
  repository.git('add', 'idea.md')

  const state = await compare()
  // The commit is compared with the local main, so the local branch has to move along with the
  // remote one.
  expect(state).toMatchObject({
    status: 'in_sync',
    base: 'main',
    checkout: '~/Plovin/shop',
    file: { blob: repository.git('rev-parse', `main:${FILE}`), issues: [] },
    synced: { source: 'template', commit: repository.git('rev-parse', 'main') },
    canWrite: true,
    busy: null,
    error: null,
  })
  // Three events in this order: two while something is being done, and one with null at the end.
  // The count is needed again below.
  expect(told().map(({ busy }) => busy)).toEqual([`Checking ${FILE}…`, `Writing ${FILE} on main…`, null])
  expect(repository.remote.git('log', '-1', '--format=%an%n%B')).toBe(
    `Ines
chore(pipeline): add ${FILE}

Plovin Arbenza keeps this file in sync with the pipeline of Shop (Standard MVP). Edit it and Plovin shows the changes before applying them.

Plovin-Project: ${id}
Plovin-Pipeline: ${state.file?.digest}
Co-authored-by: Plovin <hello@plovin.invalid>`,
  )
  expect(repository.read(FILE)).toContain('apiVersion: plovin/v1')
  // The user's two changes are still there as they were, and the new file isn't listed. It must
  // therefore have reached the index and the working tree as well as the branch.
  expect(repository.status()).toBe(' M README.md\nA  idea.md')
  // The staged idea.md isn't part of the commit.
  expect(repository.git('show', '--name-only', '--format=', 'main')).toBe(FILE)

  await compare(false)
  expect(told()).toHaveLength(3)
})

test('the file follows the project a moment after its pipeline was changed in the application', async () => {
  const { repository, compare, switchTemplate, told } = await versionedProject()
  await compare()
  // With another branch checked out, main has to move without touching HEAD or the working tree.
  repository.git('switch', '--quiet', '--create', 'mine')
  const before = repository.git('rev-parse', 'HEAD')
  // Events up to here are skipped below, because the first comparison has already reported
  // in_sync.
  const known = told().length
  await switchTemplate()
  // Both fields count: publishChange keeps the fields it isn't given, so in_sync may be an older
  // finding while `busy` still names some work.
  const isDone = expect.objectContaining({ status: 'in_sync', busy: null })
  // Nobody calls compare after the switch, so the event can only come from a comparison that the
  // application starts by itself.
  await vi.waitFor(() => expect(told().slice(known)).toContainEqual(isDone))
  expect(repository.remote.at('main', FILE)).toContain('name: Plans')
  expect(repository.remote.subjects('main')[0]).toBe(`chore(pipeline): update ${FILE}`)
  expect(repository.git('rev-parse', 'main')).toBe(repository.remote.git('rev-parse', 'main'))
  expect(repository.git('rev-parse', 'HEAD')).toBe(before)
  expect(repository.status()).toBe('')
})

test('what somebody wrote into the file waits for the user, who takes over what they have reviewed', async () => {
  const { ask, id, repository, compare, names, edit } = await versionedProject()
  await compare()
  edit(renamed)
  const state = await compare()
  // A new name counts as one updated stage, not as a removed and an added one.
  expect(state).toMatchObject({
    status: 'file_changed',
    plan: { changes: [{ name: 'Wishes', change: 'updated' }], blocked: [] },
    error: null,
  })
  expect(repository.remote.at('main', FILE)).toContain('name: Wishes')
  const reviewed = state.file?.digest ?? ''

  // This push comes after the review, so the digest in `reviewed` no longer belongs to the file on
  // the base branch and applying it must fail.
  edit(text => text.replace('name: Wishes', 'name: Dreams'))
  expect(await ask('pipeline:apply-pipeline-file', id, reviewed)).toMatchObject({
    error: { code: 'pipeline_file_changed' },
  })
  const { file } = await compare()
  must(await ask('pipeline:apply-pipeline-file', id, file?.digest ?? ''))
  expect((await names())[1]).toBe('Dreams')
  // The source tells which side was followed last: it was "template" when the application wrote
  // the file, and is "repository" now that the project took over the file.
  expect(await compare()).toMatchObject({ status: 'in_sync', synced: { source: 'repository' } })
})

test('after changes on both sides, and of a broken file, the user may keep what the application has', async () => {
  const { ask, id, repository, compare, switchTemplate, edit } = await versionedProject()
  await compare()
  // Pushed before the switch, because a comparison that found only the project changed would write
  // the file instead of reporting a conflict.
  edit(renamed)
  await switchTemplate()
  const conflict = await compare()
  // The plan goes from the project to the file: 2 stages after the switch, 10 in the file that
  // still follows the first template.
  expect(conflict).toMatchObject({ status: 'conflict', plan: { stageCount: { from: 2, to: 10 } } })

  edit(text => text.replace('kind: premise', 'kind: premisse'))
  // This blob was seen before the typo was pushed. Keeping the project's pipeline must not
  // overwrite a version that the user hasn't seen, so the typo is still there afterwards.
  const seen = conflict.file?.blob ?? ''
  const broken = must(await ask('pipeline:keep-plovin-pipeline', id, seen))
  expect(broken).toMatchObject({
    status: 'invalid',
    plan: null,
    file: { digest: null, issues: [{ field: 'spec.stages.0.kind', line: 10 }] },
  })
  expect(repository.remote.at('main', FILE)).toContain('premisse')

  // 150,000 times two characters make 300,000, and the issue is then about the file as a whole,
  // not about a field in it.
  edit(() => '- '.repeat(150_000))
  const huge = await compare()
  expect(huge).toMatchObject({ status: 'invalid', file: { issues: [{ field: 'file' }] } })
  // A broken file has no digest, as shown above, but git gives it a blob. That is why keeping goes
  // by the blob, while applying goes by the digest.
  const kept = must(await ask('pipeline:keep-plovin-pipeline', id, huge.file?.blob ?? ''))
  expect(kept).toMatchObject({ status: 'in_sync', file: { issues: [] } })
  expect(repository.remote.at('main', FILE)).toContain('name: Plans')
})

test('an imported repository gets the file once something is approved', async () => {
  const { id, repository, compare } = await versionedProject('import')
  expect(await compare()).toMatchObject({ status: 'missing', busy: null, error: null })
  expect(repository.remote.subjects('main')).toHaveLength(1)
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  // Sets the status by hand in place of the stage's work, so that there is something to approve.
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(id, 1, { artifactVersions: [] }))
  expect(await compare()).toMatchObject({ status: 'in_sync' })
  expect(repository.remote.subjects('main')).toHaveLength(2)
})

test('a reviewer sees how things are, and changes nothing', async () => {
  const { ask, id, repository, compare, addPerson, signIn } = await versionedProject()
  must(await ask('workspace:invite', 'ben@example.com', 'reviewer'))
  await addPerson('ben@example.com')
  // mayWrite remembers answers by user and workspace, so the reviewer gets an answer of their own.
  await signIn('ben@example.com')
  must(await ask('workspace:resolve'))
  expect(await compare()).toMatchObject({ status: 'missing', file: null, canWrite: false, error: null })
  // Null stands for having seen no file, which matches the state above. The refusal is therefore
  // about the role.
  expect(await ask('pipeline:keep-plovin-pipeline', id, null)).toMatchObject({ error: { code: 'forbidden' } })
  expect(repository.remote.subjects('main')).toHaveLength(1)
})

test('a protected base branch refuses the file, and nothing is left of it', async () => {
  const { repository, compare } = await versionedProject()
  const hook = join(repository.remote.path, 'hooks/pre-receive')
  writeFileSync(hook, '#!/bin/sh\necho "GH006: Protected branch update failed." >&2; exit 1\n')
  // Git ignores a hook that isn't executable, and the push would go through.
  chmodSync(hook, 0o755)
  const state = await compare()
  expect(state).toMatchObject({ status: 'missing', busy: null })
  expect(state.error).toMatch(/^Couldn’t push main: .*(declined|Protected)/)
  // The refused commit must not stay on the local main either, or it would be ahead of the remote.
  expect(repository.subjects('main')).toHaveLength(1)
  expect(repository.status()).toBe('')
})

test('those who ask while a comparison runs share the next one, which knows what has happened meanwhile', async () => {
  const { compare, edit, told } = await versionedProject()
  await compare()
  const checks = () => told().filter(({ busy }) => busy?.startsWith('Checking')).length
  const before = checks()
  const running = compare()
  // Waits until the comparison has begun. Until then syncNow would hand out its promise to the
  // later callers too. The short interval is there to catch it before it ends.
  await vi.waitFor(() => expect(checks()).toBeGreaterThan(before), { interval: 1 })
  edit(renamed)
  const states = await Promise.all([compare(), compare(), compare()])
  // A Set tells objects apart by identity, so a single member means that the three callers got the
  // very same state.
  expect(new Set(states)).toEqual(new Set([expect.objectContaining({ status: 'file_changed' })]))
  expect(await running).not.toBe(states[0])
})

test('a service that keeps no pipelines in repositories is left alone for a while', async () => {
  const { id, compare } = await versionedProject()
  // The project itself is still found. Only the other paths answer 404, as a service without these
  // routes does.
  const asked = await strangeService(({ path }) =>
    path === `/projects/${id}`
      ? { body: JSON.stringify({ data: { id, name: 'Shop', facts: { branch: 'main' } } }) }
      : { status: 404, body: '{"error":{"code":"not_found","message":"Route not found"}}' },
  )
  expect(await compare()).toMatchObject({ unsupported: true, status: null, error: null })
  const requests = asked.length
  expect(await compare()).toMatchObject({ unsupported: true })
  // The second comparison sends no request at all, although it asks for a refresh.
  expect(asked).toHaveLength(requests)
})

test('where the base branch takes pull requests alone, the file waits in one', async () => {
  const { ask } = await testScreens(
    registerWorkspaceHandlers,
    registerPipelineHandlers,
    registerPipelineFileHandlers,
  )
  must(await ask('workspace:resolve'))
  // Read before testGitHub and put back after it, so that the project's requests still go to the
  // same pipeline service.
  const { pipelineApiUrl } = config()
  const github = await testGitHub()
  setConfig({ ...config(), pipelineApiUrl })
  for (const [name, value] of Object.entries(github.env)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())
  const doNothing = async () => {}
  registerReposHandlers({ catchUp: doNothing, mirrorConnected: doNothing, mirrorDisconnected: doNothing })
  const repository = await github.addRepository('acme/shop')
  const { id } = await shop(ask)
  // A clone root for each name keeps the checkouts of different computers apart.
  const computer = async (name: string) => {
    await setCloneRoot(join(github.folder, name))
    const cloned = await ensureCheckout(id, 'acme/shop', { ...process.env })
    if (!cloned.ok) throw new Error(cloned.message)
    return workTree(cloned.checkout.path)
  }
  const compare = async (refresh = true) => must(await ask('pipeline:pipeline-file-state', id, refresh))

  expect(await compare()).toMatchObject({ checkout: null, status: null })
  const ana = await computer('ana')
  // A checkout that has just come is compared at once.
  expect(await compare(false)).toMatchObject({ status: 'in_sync' })
  // Protected only now, since the first version of the file has to get onto main directly.
  repository.protectedBranches.add('main')
  await repository.commit({ [FILE]: renamed(await repository.git('show', `main:${FILE}`)) })
  const edited = await compare()
  expect(edited).toMatchObject({ status: 'file_changed', error: null })
  const before = ana.git('rev-parse', 'main')
  const kept = must(await ask('pipeline:keep-plovin-pipeline', id, edited.file!.blob))
  const waiting = { waitsAt: 'https://github.com/acme/shop/pull/1', busy: null, error: null }
  expect(kept).toMatchObject(waiting)
  // The new version is on the pull request's branch alone, and the local main stays where it was.
  expect(ana.git('rev-parse', 'main')).toBe(before)
  const [pull] = repository.pullRequests
  expect(pull).toMatchObject({ base: 'main', title: `chore(pipeline): update ${FILE}` })
  expect(await repository.git('diff', '--name-only', 'main', pull!.head)).toBe(FILE)
  // findProposal recognises the open pull request by the blob at its tip, so comparing again opens
  // no second one. Main still has the edited file, hence the status.
  expect(await compare()).toMatchObject({ status: 'file_changed', ...waiting })

  // Squashing puts a new commit on main, so the file's content has to be what counts, not the
  // proposal's commit.
  await mergeOnPage(repository, pull!, { method: 'squash' })
  const merged = await compare()
  expect(merged).toMatchObject({ status: 'in_sync' })
  expect(merged).not.toHaveProperty('waitsAt')
  expect(repository.pullRequests).toHaveLength(1)
})
