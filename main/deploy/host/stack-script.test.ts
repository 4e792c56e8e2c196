// The script alone, with a docker that only tells what it is asked.

import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { NO_POLICY } from '../compose/rewrite-service'
import { OVERTAKEN } from './compose-up'
import SCRIPT from './stack.sh?raw'

const STACK = 'plovin-shop-test'

/**
 * A home folder of its own for each test, with a docker in it. The paths that `write` and `read`
 * take begin in the stack's folder.
 */
function host() {
  const home = mkdtempSync(join(tmpdir(), 'stack-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const write = (path: string, text: string, mode = 0o644) => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), text, { mode })
  }
  // `ps` always answers one container, "id", of the service "database". Any other command succeeds
  // without doing anything, and is noted in "asked".
  write(
    'bin/docker',
    '#!/bin/sh\nif [ "$1" = ps ]; then echo "id database"; else echo "$*" >>"$HOME/asked"; fi\n',
    0o755,
  )
  const at = (path: string) => `.plovin/${STACK}/${path}`
  // Null tells a file that is gone from one that is empty.
  const read = (path: string) =>
    existsSync(join(home, path)) ? readFileSync(join(home, path), 'utf8') : null
  return {
    write: (path: string, text: string) => write(at(path), text),
    read: (path: string) => read(at(path)),
    asked: () => read('asked'),
    /** What a version needs: one file, which its database reads. */
    sent(version: string, file: string) {
      const folder = at(`versions/${version}/stack`)
      // The digest differs between versions, and the space in the file's name shows whether the
      // script quotes its paths.
      for (const [name, text] of Object.entries({
        files: `digest-of-${version} a file`,
        services: 'database',
        volumes: '',
      })) {
        // An empty list stays an empty file, without a blank line that could be taken for an
        // entry.
        write(`${folder}/${name}`, text && `${text}\n`)
      }
      // Just the version's name, so that a test can see whose file lies in a folder.
      write(`${folder}/stack.json`, version)
      write(`${folder}/repo/a file`, file)
    },
    // The script comes through stdin, with the stack and the command as its arguments. The test's
    // docker is found first in PATH. An exit code other than 0 throws, with the output on the
    // error.
    run: (...command: string[]) =>
      execFileSync('sh', ['-s', STACK, ...command], {
        input: SCRIPT,
        encoding: 'utf8',
        stdio: ['pipe', 'pipe', 'pipe'],
        env: { HOME: home, PATH: `${join(home, 'bin')}:${process.env.PATH}` },
      }),
  }
}

test('what ran before a version is there again when it has failed, but for what has become data', () => {
  const { write, read, asked, sent, run } = host()
  sent('one', 'first')
  sent('two', 'second')
  // The arguments are the deployment, when it was created, its version and the live version, which
  // is empty as there is none yet.
  run('start', 'dep_1', '20260101', 'one', '')
  expect(read('shared/repo/a file')).toBe('first')
  run('keep', 'dep_1')
  expect([read('deploying'), read('stack/lasting')]).toEqual([null, 'database\n'])
  expect(asked()).toContain('update --restart unless-stopped id')

  run('start', 'dep_2', '20260102', 'two', 'one')
  // Version one's files are set aside in "before" when two takes their place.
  expect([read('shared/repo/a file'), read('before/stack.json')]).toEqual(['second', 'one'])
  run('restore', 'dep_2', '-passed')
  expect(run('restored', 'dep_2')).toBe('database\n')
  expect([read('shared/repo/a file'), read('stack/stack.json'), read('before')]).toEqual([
    'first',
    'one',
    null,
  ])

  // The file is no longer what version one sent, so the next start must leave it alone and say so,
  // although version two brings another.
  write('shared/repo/a file', 'written by the database')
  expect(run('start', 'dep_3', '20260103', 'two', 'one')).toBe(
    'a file was written to on the host: it stays.\n',
  )
  expect(read('shared/repo/a file')).toBe('written by the database')
})

test('whoever deployed later has the services', () => {
  const { read, sent, run } = host()
  sent('one', 'first')
  sent('two', 'second')
  run('start', 'dep_2', '20260102', 'two', '')
  // This deployment starts second but was created first: 20260101 is before 20260102. The time of
  // creation decides, not the order of the calls.
  expect(() => run('start', 'dep_1', '20260101', 'one', '')).toThrow(
    expect.objectContaining({ stdout: `${OVERTAKEN}\n` }),
  )
  // What an overtaken deployment still asks for does nothing and answers nothing, so it can't undo
  // the later one's work.
  for (const command of ['keep', 'restore', 'restored']) expect(run(command, 'dep_1')).toBe('')
  expect([read('stack/stack.json'), read('deploying')]).toEqual(['two', 'dep_2 20260102 two\n'])
  // The shell script can't import the constant, so this notices when the two labels drift apart.
  expect(SCRIPT).toContain(`label=${NO_POLICY}`)
})
