import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { initDiagnostics } from '../../core/diagnostics'
import { flushDiagnostics } from '../../core/diagnostics/active'
import type { Env } from '../../core/platform'
import { ensureCheckout } from '..'
import { testGitHub } from '../github/for-tests'
import { registerReposHandlers } from '../repositories/handlers'
import { setCloneRoot } from '../repositories/settings'
import { commitStage } from './commit'
import { enterStage } from './enter'
import { mergeStage } from './merge'
import { noteOf } from './notes'
import type { GitStage } from './records'
import { describe } from './state'

/** Puts a git on the PATH that writes down how it is called: everybody on the computer can read that in the list of processes. */
function watchGit(folder: string, env: Env): Env {
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  // Looked up with the PATH of the test itself, which lacks the new folder. With the wrapper's own
  // path here, it would call itself forever.
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  // `$0` is the script's own path, so the calls are collected in `bin/git.calls`. `exec` then
  // hands over to the real git with the same arguments.
  writeFileSync(join(bin, 'git'), `#!/bin/sh\necho "$@" >> "$0.calls"\nexec ${real} "$@"\n`, { mode: 0o755 })
  return { ...env, PATH: bin + delimiter + env.PATH }
}

/** Gives the repository programs that write their environment down. Git runs them by their names, or by its settings. */
function addCuriousPrograms(path: string): void {
  const hooks = join(path, '.git/hooks')
  mkdirSync(hooks, { recursive: true })
  // `helper` is no hook that git knows; the settings below call it. The others run by their names.
  const names = ['pre-commit', 'post-checkout', 'post-merge', 'pre-push', 'reference-transaction', 'helper']
  for (const name of names) {
    writeFileSync(join(hooks, name), `#!/bin/sh\nenv >> '${hooks}/${name}.seen'\n`, { mode: 0o755 })
  }
  const set = (key: string, value: string) => execFileSync('git', ['-C', path, 'config', key, value])
  set('core.hooksPath', hooks)
  set('core.fsmonitor', `'${hooks}/helper'; false`)
  set('core.sshCommand', `'${hooks}/helper'`)
  // A clean filter has to print what git is to store, hence the `cat`: without it, files would be
  // committed empty.
  set('filter.own.clean', `'${hooks}/helper'; cat`)
  set('credential.helper', `!'${hooks}/helper'`)
  // Applies the filter to all files without adding an attributes file to the work tree, where it
  // would show up as a change.
  writeFileSync(join(path, '.git/info/attributes'), '* filter=own\n')
}

test('a stage reaches GitHub with a token that is to be seen nowhere', async () => {
  const github = await testGitHub()
  const doNothing = async () => {}
  registerReposHandlers({ catchUp: doNothing, mirrorConnected: doNothing, mirrorDisconnected: doNothing })
  const repository = await github.addRepository('acme/shop')
  await setCloneRoot(join(github.folder, 'clones'))
  const diagnostics = initDiagnostics(join(github.folder, 'logs'))
  onTestFinished(diagnostics.stop)
  const dialog = join(github.folder, 'dialog')
  // Git starts this program when it wants to ask for a name or password. The file it leaves behind
  // shows that it was asked.
  writeFileSync(dialog, '#!/bin/sh\ntouch "$0.shown"\n', { mode: 0o755 })
  const dialogs = { GIT_ASKPASS: dialog, SSH_ASKPASS: dialog }
  const env = watchGit(github.folder, { ...process.env, ...github.env, ...dialogs })

  const cloned = await ensureCheckout('p1', 'acme/shop', env)
  if (!cloned.ok) throw new Error(cloned.message)
  const { checkout } = cloned
  addCuriousPrograms(checkout.path)
  const stage: GitStage = {
    number: 1,
    name: 'Premise & café',
    kind: 'premise',
    status: 'running',
    artifactName: '',
    gate: { approvedAt: null },
  }
  // `stage` is the same object in both places, so a later change of its status reaches the target
  // and the project's list alike.
  const target = { project: { id: 'p1', facts: { branch: 'main' }, stages: [stage] }, stage, checkout }

  const branch = 'plovin/stage-01-premise-cafe'
  expect(await enterStage(target, { env })).toBe(branch)

  mkdirSync(join(checkout.path, '.vask/specs'), { recursive: true })
  writeFileSync(join(checkout.path, '.vask/specs/SPEC.md'), 'A spec')
  await commitStage(target, { subject: 'docs: the spec' }, { env })
  expect(noteOf('p1', 1).error).toBeNull()
  expect(await repository.git('show', `${branch}:.vask/specs/SPEC.md`)).toBe('A spec')

  const state = await describe(target.project, stage)
  expect(state.branchUrl).toBe(`https://github.com/acme/shop/commits/${branch}`)
  expect(state.commitUrl).toBe(`https://github.com/acme/shop/commit/${await repository.sha(branch)}`)

  stage.status = 'done'
  await mergeStage(target, { env })
  expect(await repository.git('show', 'main:.vask/specs/SPEC.md')).toBe('A spec')

  // Only the push needs the token. The commit itself is still made, and the note says why it
  // wasn't pushed.
  github.revokeTokens()
  writeFileSync(join(checkout.path, '.vask/specs/SPEC.md'), 'A better spec')
  stage.status = 'running'
  await commitStage(target, { subject: 'docs: the spec' }, { env })
  expect(noteOf('p1', 1).error).toBe(
    `Couldn’t push ${branch}: GitHub doesn’t accept the stored token. Connect GitHub again.`,
  )

  for (const [setting, value] of [
    ['http.https://github.com/acme.sslverify', 'false'],
    ['alias.lfs', '!env'],
  ] as const) {
    // Each setting is taken out again at the end of its round, so that the next message can only
    // be about the next setting.
    execFileSync('git', ['-C', checkout.path, 'config', setting, value])
    writeFileSync(join(checkout.path, 'spec.md'), setting)
    await commitStage(target, { subject: 'docs: the spec' }, { env })
    expect(noteOf('p1', 1).error).toContain(`${setting} in the repository’s own git settings could give your`)
    execFileSync('git', ['-C', checkout.path, 'config', '--unset', setting])
  }

  const programsRun = readdirSync(join(checkout.path, '.git/hooks')).filter(name => name.endsWith('.seen'))
  // Shows that such programs did run during the test. If none had, finding no token in their
  // records would prove nothing.
  expect(programsRun).toEqual(
    expect.arrayContaining(['helper.seen', 'post-checkout.seen', 'pre-commit.seen']),
  )
  expect(programsRun).not.toContain('pre-push.seen')

  // What the log still holds in memory has to be on disk before grep reads the folder.
  flushDiagnostics()
  const places = [checkout.path, join(github.folder, 'bin'), join(github.folder, 'logs')]
  const search = (text: string) => spawnSync('grep', ['-rlF', text, ...places], { encoding: 'utf8' }).stdout

  // A counter-check: an argument known to be used is found in both the wrapper's record and the
  // logs, so an empty result below means that the text isn't there. The `s` flag lets `.*` run
  // across lines.
  expect(search('set-upstream')).toMatch(/bin\/git\.calls\n.*logs/s)
  const tokens = github.log().flatMap(({ token }) => (token ? [String(token)] : []))
  // Without any token, the loop below would pass without checking a thing.
  expect(tokens.length).toBeGreaterThan(0)
  for (const token of new Set(tokens)) {
    // Basic authentication sends name and token as base64, in which a search for the bare token
    // wouldn't find it.
    expect(search(token) + search(btoa(`x-access-token:${token}`))).toBe('')
  }
  expect(existsSync(`${dialog}.shown`)).toBe(false)
})
