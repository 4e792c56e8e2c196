// Questions to the user that the system's own dialogs, or a window of the shell, ask.

import type { Browser } from '../browser/browser'
import { run } from '../run'
import type { Dialogs } from '../types'
import type { AppWindow } from '../window/window'
import { chooseInPage } from './chooser'
import { FILE_DIALOGS, type FileQuestion } from './programs'
import { createWarnings } from './warning'

const NO_DIALOG = 'No file dialog was found. Install zenity or kdialog.'

export function createDialogs(browser: Browser, name: string): Dialogs {
  return {
    async openFiles(options, parent) {
      const paths = await ask({ kind: 'open', ...options })
      if (paths) return paths
      if (!parent) throw new Error(NO_DIALOG)
      return chooseInPage(parent as AppWindow, options)
    },
    async chooseFolder(options) {
      const paths = await ask({ kind: 'folder', ...options })
      if (!paths) throw new Error(NO_DIALOG)
      return paths[0] ?? null
    },
    async save(options) {
      const paths = await ask({ kind: 'save', ...options })
      if (!paths) throw new Error(NO_DIALOG)
      return paths[0] ?? null
    },
    warn: createWarnings(browser, name),
  }
}

/** The chosen paths, none when the dialog was dismissed, and null where no program can show it. */
async function ask(question: FileQuestion): Promise<string[] | null> {
  for (const command of FILE_DIALOGS[process.platform] ?? []) {
    try {
      const { code, output, errors } = await run(command(question))
      if (code === 0) return output.split(/\r?\n/).filter(Boolean)
      // 1 is how the programs of Linux say that the dialog was dismissed.
      if (code === 1 && process.platform === 'linux') return []
      throw new Error(errors.trim() || 'The file dialog failed.')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
  }
  return null
}
