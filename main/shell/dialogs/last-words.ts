// Says why no window comes to whoever started the application with a click, and so reads nothing that it prints.

import { spawn } from 'node:child_process'
import { once } from 'node:events'

/** The command lines that show a message, by the program that a desktop may have. */
const PROGRAMS = [
  (title: string, text: string) => ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
  (title: string, text: string) => ['kdialog', '--title', title, '--error', text],
]

/**
 * Shows the text with the first of the programs that is installed, and does nothing where none is. The program goes on
 * after this process, which may end as soon as this resolves.
 */
export async function tellWithoutWindow(title: string, text: string, programs = PROGRAMS): Promise<void> {
  const [firstProgram, ...otherPrograms] = programs
  if (process.platform !== 'linux' || !firstProgram) return
  const [program, ...args] = firstProgram(title, text)
  const child = spawn(program!, args, { detached: true, stdio: 'ignore' })
  child.unref()
  try {
    await once(child, 'spawn')
  } catch {
    await tellWithoutWindow(title, text, otherPrograms)
  }
}
