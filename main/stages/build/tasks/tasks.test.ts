/*
 * Tests how task files are parsed, ordered, found and written back, and what the templates for
 * them contain. Parsing and ordering work on text in memory, while finding and writing run on real
 * folders, since links that lead out of a checkout need a disk. `checkoutWith` makes such a folder
 * for one test and removes it when that test ends, so no test sees another's files. `fileOf` gives
 * the text of a task file, and `task` a parsed one whose dependencies the test chooses.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { taskLabel, taskName } from './ids'
import { orderTasks, planProblem } from './order'
import { maxTaskId, readFeatureTasks, readNewTasks } from './read'
import { isClosedWord, writeTaskStatus } from './status'
import { parseTask } from './task-file'
import { designRefsTemplate, featureTemplate } from './templates'

const FOLDER = '.vask/tasks/feature-login'
const SIGN_IN = `${FOLDER}/012-sign-in.md`

/**
 * Without an `id` in `front`, the number must come from the file's name, and without a `title` the
 * heading in `body` becomes the title.
 */
const fileOf = (front: string, body = '# 012 — Heading') => `---\n${front}\n---\n\n${body}\n`

function checkoutWith(files: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'tasks-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  // The checkout lies one level below the temporary folder, so a test can put files beside it that
  // are outside the checkout and still get removed.
  const path = join(folder, 'checkout')
  // The README makes sure that the checkout exists even when `files` is empty.
  for (const [file, text] of Object.entries({ 'README.md': 'A shop\n', ...files })) {
    mkdirSync(dirname(join(path, file)), { recursive: true })
    writeFileSync(join(path, file), text)
  }
  return { folder, path, read: (file: string) => readFileSync(join(path, file), 'utf8') }
}

test('a task file is read as agents write it', () => {
  // The title keeps its second colon and its quotes, because only quotes around the whole value
  // are taken off. Of the three dependencies just "003" stays: 12 is the task itself, and "later"
  // has no number.
  const front = `id: 12
title: Fix: "sign-in"
# a comment
status: para implementar
feature: login
area: "backend"
priority:
estimate: M
depends_on:
  - "003"
  - 12
  - later
feature_refs: [a, b]`
  // Windows line ends must not leak into the values or hide the end of the front matter.
  expect(parseTask(fileOf(front).replaceAll('\n', '\r\n'), SIGN_IN)).toEqual({
    vaskId: '012',
    title: 'Fix: "sign-in"',
    feature: 'login',
    area: 'backend',
    priority: null,
    estimate: 'M',
    dependsOn: ['003'],
    file: SIGN_IN,
    vaskStatus: 'para implementar',
  })
})

// An `id` that is there but unusable, "abc", gives null: the file name's 005 only steps in when
// the field is missing. "3-step wizard" loses its "3-", which looks like a task number before a
// dash.
test.each([
  ['id: 12', '# 012 — Add the login screen', { vaskId: '012', title: 'Add the login screen' }],
  ['area: qa', '## Not this\n# 3-step wizard', { vaskId: '005', title: 'step wizard' }],
  ['id: abc', '# Title', null],
  ['id: 7', 'No title', null],
  ['depends_on: []', '# T', { dependsOn: [] }],
  [
    `title: "Sign\0 \u001b[2Jin"\nfeature: ${'x'.repeat(999)}`,
    '',
    { title: 'Sign [2Jin', feature: 'x'.repeat(80) },
  ],
  ['depends_on: [3, "004"]', '# T', { dependsOn: ['003', '004'] }],
  ['depends_on: 3, 4', '# T', { dependsOn: ['003', '004'] }],
  ['depends_on:\n- 003\n- 004', '# T', { dependsOn: ['003', '004'] }],
])('%j with %j', (front, body, expected) => {
  const task = parseTask(fileOf(front, body), `${FOLDER}/005-x.md`)
  if (expected) expect(task).toMatchObject(expected)
  else expect(task).toBeNull()
})

test('a task goes by its number, or else by its title', () => {
  expect(taskName({ vaskId: '007', title: 'Sign in' })).toBe('VASK-7 — Sign in')
  const strange = { vaskId: 'x1', title: 'Sign in' }
  expect([taskLabel(strange), taskName(strange)]).toEqual(['Sign in', 'Sign in'])
})

/**
 * The number comes from the file name. `dependsOn` is set after parsing, so ids reach `orderTasks`
 * exactly as the test writes them.
 */
const task = (vaskId: string, ...dependsOn: string[]) => {
  const found = parseTask(`# ${vaskId}-Task`, `${FOLDER}/${vaskId}-task.md`)
  if (!found) throw new Error(`${vaskId} is no task.`)
  return { ...found, dependsOn }
}

// In the first case 002 waits until 003 has left the remaining tasks. In the second none is ready,
// `findIndex` gives -1, and index 0, the lowest, is taken. In the third 999 isn't among the tasks,
// so it holds nothing back.
test.each([
  [
    [task('1000'), task('003'), task('002', '003'), task('001')],
    ['001', '003', '002', '1000'],
  ],
  [
    [task('002', '001'), task('001', '002')],
    ['001', '002'],
  ],
  [
    [task('002'), task('001', '999')],
    ['001', '002'],
  ],
])('tasks run behind those that they depend on (%#)', (tasks, order) =>
  expect(orderTasks(tasks).map(({ vaskId }) => vaskId)).toEqual(order),
)

test('two files with one id, or too many tasks, are no plan', () => {
  const again = { ...task('001'), file: 'other.md' }
  expect(planProblem([task('001'), task('002')])).toBeNull()
  expect(planProblem([task('001'), task('002'), again])).toContain(`001 (${FOLDER}/001-task.md, other.md)`)
  // One more than the limit of 100, with distinct ids, so that only the count can be the problem.
  const many = Array.from({ length: 101 }, (_, at) => task(String(at + 1).padStart(3, '0')))
  expect(planProblem(many)).toContain('101 tasks')
})

test('tasks are found in the folders of their features, and no number is given twice', async () => {
  const { path } = checkoutWith({
    [SIGN_IN]: fileOf('title: Sign in'),
    [`${FOLDER}/README.md`]: '# Tasks',
    [`${FOLDER}/013-broken.md`]: 'Nothing',
    '.vask/tasks/feature-pay/009-pay.md': '# Pay',
    '.vask/tasks/030-here.md': '# Not in a folder',
    'docs/tasks/old/015-x.md': '',
    '.vask/archive/raw/a/tasks/020-x.md': '',
  })
  // "pay" is read once although it is named twice, and "none" has no folder and adds nothing. 013
  // is dropped because it has no title.
  const found = await readFeatureTasks(path, ['pay', 'login', 'pay', 'none'])
  expect(found.map(({ vaskId }) => vaskId)).toEqual(['009', '012'])
  expect((await readNewTasks(path, 10)).map(({ file }) => file)).toEqual([SIGN_IN])
  // Only names count here, so the empty 020 in the archive is the highest. 030 lies directly in
  // the tasks folder, where no feature's folder holds it, and is passed over.
  expect(await maxTaskId(path)).toBe(20)
  expect(await maxTaskId(join(path, 'nowhere'))).toBe(0)
})

/**
 * Row 12 has an escaped "|" in its title. If it split the cell, the status would no longer be at
 * index 6.
 */
const LIST = `| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |
| --- | --- | --- | --- | --- | --- | --- |
| 11 | Sign up | backend | P0 | M | para implementar | |
| 12 | In \\| out | backend | P0 | M | para implementar | 11 |
`

test('a task’s status changes its own line in its file and in the list, once', async () => {
  // The second "status:" stands in the body, behind the front matter, and must stay as it is.
  const text = fileOf('title: Sign in\nstatus: para implementar', 'status: here')
  const list = `${FOLDER}/README.md`
  const { path, read } = checkoutWith({ [SIGN_IN]: text, [list]: LIST })
  const signIn = { vaskId: '012', file: SIGN_IN }
  expect(await writeTaskStatus(path, signIn, 'done')).toEqual([SIGN_IN, list])
  expect(read(SIGN_IN)).toBe(text.replace('para implementar', 'concluída'))
  // The "| 11" picks out row 12, as row 11 has the same status but no dependency.
  expect(read(list)).toBe(LIST.replace('para implementar | 11', 'concluída | 11'))
  expect(await writeTaskStatus(path, signIn, 'done')).toEqual([])
  expect(await writeTaskStatus(path, { vaskId: '011', file: '' }, 'done')).toEqual([])

  // A new status line takes its line end from the first line, here "\r\n".
  writeFileSync(join(path, SIGN_IN), '---\r\ntitle: A\r\n---\r\n')
  await writeTaskStatus(path, signIn, 'canceled')
  expect(read(SIGN_IN)).toBe('---\r\ntitle: A\r\nstatus: cancelada\r\n---\r\n')
  expect(['concluída', 'Concluido', 'cancelada', 'bloqueada', null].map(isClosedWord)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
})

test('links that lead out of the checkout are neither read nor written', async () => {
  const { folder, path } = checkoutWith({ [`${FOLDER}/001-a.md`]: '# A' })
  const secret = join(folder, '099-secret.md')
  writeFileSync(secret, fileOf('title: Secret'))
  symlinkSync(folder, join(path, '.vask/tasks/feature-out'))
  symlinkSync(secret, join(path, FOLDER, '002-b.md'))
  expect((await readNewTasks(path, 0)).map(({ title }) => title)).toEqual(['A'])
  // The link 002-b.md counts by its name, though its text isn't read. 099 doesn't count, because
  // its folder resolves to a path outside the checkout.
  expect(await maxTaskId(path)).toBe(2)
  // Three ways out: through a linked folder, through a linked file, and by "..".
  for (const file of ['.vask/tasks/feature-out/099-secret.md', `${FOLDER}/002-b.md`, '../099-secret.md']) {
    expect(await writeTaskStatus(path, { vaskId: '099', file }, 'done')).toEqual([])
  }
  expect(readFileSync(secret, 'utf8')).toBe(fileOf('title: Secret'))
})

test('the form of a feature’s spec comes from the agent’s own pack, or another’s', async () => {
  const { folder } = checkoutWith({})
  const place = (home: string, text: string) => {
    const references = join(folder, home, 'references')
    mkdirSync(references, { recursive: true })
    writeFileSync(join(references, 'feature-template.md'), text)
  }
  // Node takes the home folder from HOME or, on Windows, from USERPROFILE. Both are replaced, so
  // that a pack on the developer's computer can't change the result.
  vi.stubEnv('HOME', folder)
  vi.stubEnv('USERPROFILE', folder)
  vi.stubEnv('OPENCODE_HOME', join(folder, 'oc'))
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await featureTemplate()).toBeNull()
  place('oc/vask', 'OpenCode’s')
  expect(await featureTemplate()).toBe('OpenCode’s')
  place('.claude/skills/vask', 'Claude’s')
  expect([await featureTemplate(), await featureTemplate('opencode')]).toEqual(['Claude’s', 'OpenCode’s'])
  // A template must be shorter than 20,000 characters, so this one is just too long and the other
  // agent's is taken.
  place('oc/vask', 'x'.repeat(20_000))
  expect(await featureTemplate('opencode')).toBe('Claude’s')
})

test('a task names its frames only where there are some', () => {
  expect(designRefsTemplate({ screens: false, pen: false, figma: false })).toBe('')
  // The "pen:" line appears although `pen` is false, since the list of screens is enough for it.
  // The text begins with a line break, so it can follow another field directly.
  expect(designRefsTemplate({ screens: true, pen: false, figma: true })).toBe(`
design_refs:
  - "pen:<frameId> — <screen name> (.vask/design/thumbs/<frameId>.png)"
  - "figma:<nodeId> — <frame name>"`)
})
