// Makes a program that a test's PATH finds first. What it is told and what it answers lies in the folder that its own
// text names: programs are also started without any of the test's environment.

import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const PROGRAM = fileURLToPath(new URL('./program.mjs', import.meta.url))

const quoted = text => `'${text.replaceAll("'", `'\\''`)}'`

/** `place`: where the program really lies, below the prefix, as the installer of a package has it. */
export function addProgram(folder, name, place = `bin/${name}`, prefix = folder) {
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
