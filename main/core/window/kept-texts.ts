// Texts that the screens want to find again whatever happens, above all what the user has typed. The browser keeps them too,
// but writes them down late: when it ends together with this process, they are gone.

import { existsSync } from 'node:fs'
import { IpcChannels } from '../bridge/app'
import { handle, listen } from '../bridge/handlers'
import { settingsFile } from '../settings-file'
import { shell } from '../shell'

/** Changes are written together, so long after the first of them. */
const SAVE_DELAY_MS = 1000

export function registerKeptTexts(): void {
  const file = settingsFile<Record<string, string>>('typed.json')
  /** By their names. Null: nothing was ever kept here, and the screens then bring what the browser has. */
  let texts: Partial<Record<string, string>> | null = existsSync(file.path()) ? file.read() : null
  let saveTimer: NodeJS.Timeout | undefined

  function save(): void {
    if (!saveTimer) return
    clearTimeout(saveTimer)
    saveTimer = undefined
    try {
      file.write(texts ?? {})
    } catch (error) {
      console.warn(`[plovin] What was typed couldn’t be saved: ${(error as Error).message}`)
    }
  }

  handle(IpcChannels.keptTexts, () => texts as Record<string, string> | null)
  listen(IpcChannels.keepText, (_, name, text) => {
    texts = { ...texts, [String(name)]: text === null ? undefined : String(text) }
    saveTimer ??= setTimeout(save, SAVE_DELAY_MS)
  })
  shell().app.on('will-quit', save)
}
