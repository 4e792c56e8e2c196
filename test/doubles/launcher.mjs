// Makes a program of a stand-in: a shell script of that name, which a test's PATH finds first. It starts `program.mjs`
// with its name and the folder where its calls, plans and state lie. Both stand in the script itself, since the
// application also starts programs without any of the test's environment.

import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const PROGRAM = fileURLToPath(new URL('./program.mjs', import.meta.url))

const quoted = text => `'${text.replaceAll("'", `'\\''`)}'`

/**
 * `prefix` is the folder that has the programs in its `bin`. `place` is where the program really lies below it, as
 * "lib/node_modules/@openai/codex/bin/codex": `bin` has only a link to it then, as after the installation of a package.
 */
export function addProgram(folder, name, { place = `bin/${name}`, prefix = folder } = {}) {
  const file = join(prefix, place)
  mkdirSync(dirname(file), { recursive: true })
  const command = [process.execPath, PROGRAM, name, folder].map(quoted).join(' ')
  writeFileSync(file, `#!/bin/sh\nexec ${command} "$@"\n`)
  chmodSync(file, 0o755)

  const link = join(prefix, 'bin', name)
  if (link === file) return
  mkdirSync(dirname(link), { recursive: true })
  rmSync(link, { force: true })
  symlinkSync(file, link)
}
