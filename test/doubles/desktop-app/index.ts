// A desktop application that is installed on this computer, such as Obsidian: a program in a folder of applications,
// which stays open until a test closes it. It has no window, and does nothing with the document that it is started
// with.

import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** `program`: its path below the folder of applications, as "Obsidian/obsidian". */
export function installDesktopApp(appsDir: string, program: string) {
  const path = join(appsDir, program)
  const folder = dirname(path)
  mkdirSync(folder, { recursive: true })
  addScript(path, fileURLToPath(new URL('./app.mjs', import.meta.url)))
  return {
    /** Where it is installed, and keeps its files. */
    folder,
    /** Ends the application, if it was opened. */
    close() {
      const pidFile = join(folder, 'pid')
      if (!existsSync(pidFile)) return
      try {
        process.kill(Number(readFileSync(pidFile, 'utf8')))
      } catch {
        // It has ended already.
      }
      rmSync(pidFile)
    },
  }
}

/** Makes a program that runs the script with Node.js. The script's first argument is the program's own path. */
export function addScript(program: string, script: string): void {
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${script}' "$0" "$@"\n`)
  chmodSync(program, 0o755)
}
