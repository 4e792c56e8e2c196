/*
 * Takes stages through entering, committing, approving and merging, and checks the result in the
 * remote as well as in the local repository. Each test makes its own `gitProject`, whose `shop`
 * also plays the user, the approval and a colleague with a clone. The usual order is `enterStage`,
 * a change in the folder, `commitStage`, `approve`, `mergeStage`. Some tests leave out a step or
 * pass a commit instead of an approval, and the last one calls `push` directly.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { lockedGit } from '../checkout/queue'
import { push } from '../commands/push'
import { gitProject } from '../for-tests'
import { commitStage } from './commit'
import { enterStage } from './enter'
import { mergeStage } from './merge'
import { noteOf } from './notes'
import { othersSince } from './others-since'
import { describe } from './state'

const PREMISE_BRANCH = 'plovin/stage-01-premise'

test('a repository that was there before its project gets nothing until the first approval', async () => {
  const shop = gitProject()
  const premise = shop.stage(1)
  premise.project.source = 'import'
  await enterStage(premise)
  shop.write('.vask/specs/SPEC.md', '# Spec\n')

  await commitStage(premise, { subject: 'docs: the spec' })
  expect(shop.subjects(PREMISE_BRANCH)[0]).toBe('docs: the spec')
  // The commit exists only locally: the remote still has no branch but main. Holding it back
  // counts as no error, so the note stays empty.
  expect(shop.remote.git('branch', '--list', '--format=%(refname:short)')).toBe('main')
  expect(noteOf('p1', 1)).toEqual({ error: null, busy: null })
  expect(await describe(premise.project, premise.stage)).toMatchObject({ held: true, commits: 1 })

  // The approval ends the holding back, so the merge may now push to main.
  shop.approve(1)
  await mergeStage(premise)
  expect(shop.remote.at('main', '.vask/specs/SPEC.md')).toBe('# Spec')
})

test('what was approved on a computer that hasn’t pushed it isn’t said to be merged here', async () => {
  const shop = gitProject()
  const { project, stage } = shop.stage(1)
  shop.approve(1)

  // The gate says approved, but neither the local main nor the remote's has the document, so the
  // work must be elsewhere.
  expect(await describe(project, stage)).toMatchObject({ lacks: true })
  const colleague = shop.colleague()
  colleague.commit('.vask/specs/SPEC.md', '# Spec\n')
  colleague.git('push', '--quiet')
  // Only a fetch: the local main still lacks the file. Finding it on the remote's main is enough.
  shop.git('fetch', '--quiet')

  expect(await describe(project, stage)).toMatchObject({ lacks: false, merged: true })
  // Somebody may take the documents out of the repository later. They had arrived.
  colleague.git('rm', '--quiet', '.vask/specs/SPEC.md')
  colleague.git('commit', '--quiet', '--message', 'Keep the specs elsewhere')
  colleague.git('push', '--quiet')
  shop.git('fetch', '--quiet')
  // Now neither main lists the file any more. With an approval that names no commits, only the
  // search through the history shows that it was once here.
  shop.git('merge', '--quiet', 'origin/main')

  expect(await describe(project, stage)).toMatchObject({ lacks: false, merged: true })
})

test('what others have committed to the product since a stage was merged can be told', async () => {
  const shop = gitProject()
  const testing = shop.stage(7)
  // The default is worked out anew at each call, so it is wherever main ends at that moment.
  const othersWorkSince = (commit = shop.git('rev-parse', 'main')) =>
    lockedGit(shop.checkout, handle => othersSince(handle, testing, commit))

  // Null means that the stage hasn't been merged yet. An empty list, as at the end, means that it
  // has, and nobody else has committed since.
  expect(await othersWorkSince()).toBeNull()
  await enterStage(testing)
  shop.make('pay.ts', 'mended\n')
  await commitStage(testing, { subject: 'fix: pay' })
  shop.approve(7)
  // A colleague pushes between the tests and the approval.
  const colleague = shop.colleague()
  colleague.commit('list.ts', 'new\n')
  colleague.git('push', '--quiet')

  await mergeStage(testing)
  // The colleague's commit came in with the merge, after the work that was approved, so it counts.
  // The stage's own "fix: pay" doesn't.
  expect(await othersWorkSince()).toEqual(['Ines: Change list.ts'])

  shop.commit('.vask/notes.md', 'Mine\n')
  shop.commit('pay.ts', 'cheaper\n')
  // The newest comes first. The commit to `.vask/notes.md` is left out, as it doesn't touch the
  // product.
  expect(await othersWorkSince()).toEqual(['Ines: Change pay.ts', 'Ines: Change list.ts'])

  // The next tests see it too: what is deployed stays the same, and is tested now.
  const deployed = shop.git('rev-parse', 'main')
  await enterStage(testing)
  shop.make('.vask/testing/Build-result.md', 'Passed again\n')
  await commitStage(testing, { subject: 'docs: tested' })
  shop.approve(7, [shop.git('rev-parse', 'HEAD')])
  await mergeStage(testing)
  // Asked about the commit that was deployed before the second round, not about the new end of
  // main: the later tests cover both commits that were listed above.
  expect(await othersWorkSince(deployed)).toEqual([])
})

test('a stage’s work goes from its branch to the base branch', async () => {
  const shop = gitProject()
  // Short names of branches are ambiguous from now on.
  shop.git('tag', 'main')
  shop.git('tag', PREMISE_BRANCH)
  const premise = shop.stage(1)
  const lines: string[] = []
  const onLine = (line: string) => lines.push(line)

  expect(await enterStage(premise, { onLine })).toBe(PREMISE_BRANCH)
  // One fetch, then one switch: `-C` creates the branch at main, or resets it if it is there
  // already.
  expect(lines).toEqual(['git fetch origin', `git switch -C ${PREMISE_BRANCH} main`])

  shop.write('.vask/specs/SPEC.md', '# Spec\n')
  // This file isn't one of the stage's documents. It has to stay out of the commit, and is still
  // untracked after the merge.
  shop.write('.vask/pipeline.yaml', 'stages: []\n')
  // Git can drop lines that begin with "#" from a message as comments. The heading in the body has
  // to survive.
  const wording = { subject: 'docs: the spec', body: '# Why\nBecause.', run: { id: '', number: 3 } }
  await commitStage(premise, wording)
  // The trailers form one block after an empty line, as git needs to recognise them. `Plovin-Run`
  // is there because a run was given; the merge below has none.
  expect(shop.remote.git('log', '-1', '--format=%an: %B', PREMISE_BRANCH)).toBe(`Ines: docs: the spec

# Why
Because.

Plovin-Project: p1
Plovin-Stage: 01 · premise
Plovin-Run: 3
Co-authored-by: Plovin <hello@plovin.invalid>`)
  expect(await describe(shop.project, premise.stage)).toMatchObject({
    branch: PREMISE_BRANCH,
    current: true,
    head: { subject: 'docs: the spec' },
    commits: 1,
    unpushed: 0,
    merged: false,
  })

  shop.approve(1)
  await mergeStage(premise)
  expect(noteOf('p1', 1)).toEqual({ error: null, busy: null })
  expect(shop.branch()).toBe('main')
  expect(shop.remote.at('main', '.vask/specs/SPEC.md')).toBe('# Spec')
  expect(shop.remote.git('log', '-1', '--format=%B', 'main')).toBe(`Merge stage 01 · premise into main

Stage 01 · premise was approved in Plovin Arbenza on ${premise.stage.gate.approvedAt?.slice(0, 10)}; ${PREMISE_BRANCH} carries its work.

Plovin-Project: p1
Plovin-Stage: 01 · premise
Co-authored-by: Plovin <hello@plovin.invalid>`)
  expect(shop.status()).toBe('?? .vask/pipeline.yaml')
  // Once merged, the state speaks of the base branch: `commits` is 0 without any counting, and
  // nothing of main waits to be pushed.
  expect(await describe(shop.project, premise.stage)).toMatchObject({
    merged: true,
    unpushed: 0,
    commits: 0,
  })
})

/** A hook of the remote, as a server for reviews has it: it puts every push to the base branch on a branch of its own. */
const FOR_REVIEW = `#!/usr/bin/env node
const { execFileSync } = require('node:child_process')
const { readSync, writeSync } = require('node:fs')
const read = length => {
  const bytes = Buffer.alloc(length)
  for (let at = 0; at < length; ) at += readSync(0, bytes, at, length - at)
  return bytes.toString()
}
const lines = () => {
  const all = []
  for (let length; (length = parseInt(read(4), 16)); ) all.push(read(length - 4).trim())
  return all
}
const say = (...texts) =>
  writeSync(1, texts.map(text => (text.length + 5).toString(16).padStart(4, '0') + text + '\\n').join('') + '0000')
lines()
say('version=1')
const [, commit, ref] = lines()[0].split(' ')
execFileSync('git', ['update-ref', 'refs/heads/review/1', commit])
say('ok ' + ref, 'option refname refs/heads/review/1', 'option new-oid ' + commit)
`

test('an approved commit is merged though a clock says that it is older than the stage’s last merge', async () => {
  const shop = gitProject()
  const build = shop.stage(6)
  const branch = await enterStage(build)
  shop.make('sql.js', 'safe\n')
  await commitStage(build, { subject: 'fix: sql' })
  await mergeStage(build, { commit: shop.git('rev-parse', 'HEAD') })
  expect(shop.remote.at('main', 'sql.js')).toBe('safe')

  // The merge has left main checked out, so the next commit needs the branch again.
  shop.git('switch', '--quiet', branch)
  // Git takes the committer's date from this variable, which makes the new commit older than the
  // merge before it. What is merged must follow from the history, not from dates. The variable is
  // reset before the merge, which gets the real time.
  vi.stubEnv('GIT_COMMITTER_DATE', '2020-01-07T09:00:00Z')
  shop.commit('redirect.js', 'safe\n')
  vi.unstubAllEnvs()
  await mergeStage(build, { commit: shop.git('rev-parse', 'HEAD') })
  expect(shop.remote.at('main', 'redirect.js')).toBe('safe')
})

test('what the remote has put on another branch isn’t called pushed', async () => {
  const shop = gitProject()
  const premise = shop.stage(1)
  await enterStage(premise)
  shop.write('.vask/specs/SPEC.md', '# Spec\n')
  await commitStage(premise, { subject: 'docs: the spec' })
  // Git hands pushes to matching references to the `proc-receive` hook instead of updating them
  // itself. Only main matches, so stage branches are pushed as usual.
  shop.remote.git('config', 'receive.procReceiveRefs', 'refs/heads/main')
  // The hook speaks git's packet lines: four hex digits give the length, including themselves and
  // the line break. "version=1" has 9 characters, so 9 + 5 = 14 is written as "000e". "0000" ends
  // a list.
  shop.remote.write('hooks/proc-receive', FOR_REVIEW)
  // Git ignores a hook that isn't executable.
  chmodSync(join(shop.remote.path, 'hooks/proc-receive'), 0o755)
  shop.approve(1)

  const message =
    'Couldn’t push main: the remote has put it on review/1. Merge it into main there, then retry.'
  // `mergeStage` gives the message instead of throwing it, and null when all went well.
  expect(await mergeStage(premise)).toBe(message)
  expect(shop.remote.at('review/1', '.vask/specs/SPEC.md')).toBe('# Spec')

  // Stands for somebody merging the review on the server. `update-ref` works on the repository
  // directly, without a push, so the hook doesn't run.
  shop.remote.git('update-ref', 'refs/heads/main', 'refs/heads/review/1')
  expect(await mergeStage(premise)).toBeNull()
})

test('a tag that git pushes with a branch isn’t where the remote has put that', async () => {
  const shop = gitProject()
  // With this setting, a push also sends annotated tags that lead to pushed commits. A lightweight
  // tag would stay behind, hence `--annotate` below.
  shop.git('config', 'push.followTags', 'true')
  shop.git('tag', '--annotate', '--message', 'First', 'v1')
  // The push now reports two references, main and the tag. Null says that main went where it
  // should, so the tag wasn't mistaken for its new place.
  expect(await lockedGit(shop.checkout, handle => push(handle, 'main'))).toBeNull()
  expect(shop.remote.git('tag')).toBe('v1')
})
