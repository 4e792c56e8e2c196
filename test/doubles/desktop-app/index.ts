// A desktop application as it lies in a folder of applications: a program that stays open until a test closes it.

import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** `file`: below the folder of applications, "Obsidian/obsidian". */
export function installDesktopApp(appsDir: string, file: string) {
  const path = join(appsDir, file)
  const folder = dirname(path)
  mkdirSync(folder, { recursive: true })
  addScript(path, fileURLToPath(new URL('./app.mjs', import.meta.url)))
  return {
    folder,
    /** Ends the application, if it was opened. */
    close() {
      const pid = join(folder, 'pid')
      if (!existsSync(pid)) return
      try {
        process.kill(Number(readFileSync(pid, 'utf8')))
      } catch {} // It was killed.
      rmSync(pid)
    },
  }
}

/** A program that runs the script, which is told the program's own place first. */
export function addScript(file: string, script: string): void {
  writeFileSync(file, `#!/bin/sh\nexec '${process.execPath}' '${script}' "$0" "$@"\n`)
  chmodSync(file, 0o755)
}
