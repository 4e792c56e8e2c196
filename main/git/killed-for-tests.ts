// For tests that end the application in the middle of its work on a repository: a program of its own, and a git that kills it.

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, delimiter, dirname, join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll } from 'vitest'

/** Builds a file of ours as one program before the tests of a file begin. Gives the function that tells where that is. */
export function builtProgram(source: string): () => string {
  let folder = ''

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), `${basename(source, '.ts')}-`))
    await build({
      configFile: false,
      logLevel: 'error',
      root: dirname(source),
      ssr: { noExternal: true, external: ['libsql', '@napi-rs/keyring', 'sharp'] },
      build: {
        ssr: source,
        outDir: folder,
        target: 'node20',
        rolldownOptions: { output: { entryFileNames: 'life.mjs' } },
      },
    })
  }, 120_000)

  afterAll(() => rmSync(folder, { recursive: true, force: true }))

  return () => join(folder, 'life.mjs')
}

/**
 * Stands in for git, and counts the commands that change something. At the one with the number DIES it kills the program that has
 * called it: before the command, after it, while it runs, or while git's lock is there, as HOW says.
 */
const KILLING_GIT = `#!/bin/sh
case " $* " in
  *" add "*|*" branch "*|*" cherry-pick "*|*" commit "*|*" fetch "*|*" merge "*|*" push "*|*" read-tree "*|*" reset "*|*" restore "*|*" stash "*|*" switch "*|*" update-ref "*|*" worktree "*)
    echo "$*" >> "$CALLS" ;;
  *) exec "$REAL" "$@" ;;
esac
[ $(wc -l < "$CALLS") = "$DIES" ] || exec "$REAL" "$@"
case $HOW in
  before) ;;
  locked) touch "$LOCK" ;;
  after) "$REAL" "$@" ;;
  during) exec 3<&0; "$REAL" "$@" <&3 & sleep 0.2 ;;
esac
asks=$PPID
# On Linux the application has a small process start its programs.
if grep -q 'starts programs' "/proc/$asks/cmdline" 2> /dev/null; then
  asks=$(sed -n 's/^PPid:[^0-9]*//p' "/proc/$asks/status")
fi
kill -9 "$asks"
`

export type Moment = 'before' | 'locked' | 'after' | 'during'

const PATH = process.env.PATH ?? ''

/** The environment in which a program is killed at its git command with this number. `folder` is for the stand-in's own files. */
export function killedAt(
  command: number,
  how: Moment,
  { folder, checkout }: { folder: string; checkout: string },
): Record<string, string> {
  const bin = join(folder, 'bin')
  mkdirSync(bin, { recursive: true })
  writeFileSync(join(bin, 'git'), KILLING_GIT, { mode: 0o755 })

  const calls = join(folder, 'calls')
  writeFileSync(calls, '')
  realGit ||= execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  return {
    PATH: bin + delimiter + PATH,
    REAL: realGit,
    LOCK: join(checkout, '.git/index.lock'),
    CALLS: calls,
    DIES: String(command),
    HOW: how,
  }
}

let realGit = ''

/** The environment in which the same program lives on. */
export const SPARED = { PATH }
