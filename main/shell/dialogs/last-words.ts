// Says why no window comes to whoever started the application with a click, and so reads nothing that it prints.

import { spawn } from 'node:child_process'
import { once } from 'node:events'

const PROGRAMS = [
  (title: string, text: string) => ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
  (title: string, text: string) => ['kdialog', '--title', title, '--error', text],
]

/** Where one of these programs is there. It outlives this process, which may end once this is through. */
export async function tellWithoutWindow(title: string, text: string, programs = PROGRAMS): Promise<void> {
  const [next, ...others] = programs
  if (process.platform !== 'linux' || !next) return
  const [program, ...args] = next(title, text)
  const child = spawn(program!, args, { detached: true, stdio: 'ignore' })
  child.unref()
  try {
    await once(child, 'spawn')
  } catch {
    await tellWithoutWindow(title, text, others)
  }
}
