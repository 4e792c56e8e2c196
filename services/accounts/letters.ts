// How one-time links and codes reach the person they are for: by mail where the server has a program for it, else
// in files that its operator passes on. Embedded in the application, a link opens in the browser of this computer.

import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Refusal } from '../http/refusal'

interface Letter {
  to: string
  /** One of our own lines, in plain ASCII: it stands in the head of a mail as it is. */
  subject: string
  text: string
  /** The address that the letter is about. */
  link?: string
}

export interface Letters {
  byMail: boolean
  send(letter: Letter): Promise<void>
}

export const openedHere = (open: (address: string) => unknown): Letters => ({
  byMail: false,
  async send({ link }) {
    if (!link) return
    try {
      await open(link)
    } catch (error) {
      console.error('[services] No browser opened a link:', error)
      throw new Refusal('no_browser', 'No browser could be opened. Choose a default browser and try again.')
    }
  },
})

export const keptInFolder = (folder: string, why = 'There is no mail program'): Letters => ({
  byMail: false,
  async send({ to, subject, text }) {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const file = join(
      folder,
      `${to.replace(/[^a-z0-9@.-]/g, '_').slice(0, 100)}-${randomBytes(4).toString('hex')}.txt`,
    )
    await writeFile(file, `To: ${to}\n${subject}\n\n${text}\n`, { mode: 0o600, flag: 'wx' })
    console.log(`${why}, so the letter “${subject}” to ${to} lies in ${file}. Pass it on to them.`)
  },
})

/** What can't be mailed isn't lost. Whoever had it sent still learns that it wasn't. */
export const mailedOrKept = (mail: Letters, folder: string): Letters => ({
  byMail: true,
  async send(letter) {
    try {
      await mail.send(letter)
    } catch (error) {
      await keptInFolder(folder, 'The mail program failed').send(letter)
      throw error
    }
  },
})

/** `program` takes a message the way sendmail does: the recipient as an argument, the text on its standard input. */
export const mailedBy = (program: string, from: string): Letters => ({
  byMail: true,
  send: ({ to, subject, text }) =>
    new Promise((resolve, reject) => {
      const mail = spawn(program, ['-i', '-f', from, '--', to], {
        stdio: ['pipe', 'ignore', 'inherit'],
        timeout: 60_000,
      })
      mail.on('error', reject)
      mail.on('exit', code => (code === 0 ? resolve() : reject(new Error(`${program} ended with ${code}`))))
      // A program that ends early says why with its code, not with this.
      mail.stdin.on('error', () => {})
      mail.stdin.end(
        [
          `From: Plovin Arbenza <${from}>`,
          `To: <${to}>`,
          `Subject: ${subject}`,
          'MIME-Version: 1.0',
          'Content-Type: text/plain; charset=utf-8',
          'Content-Transfer-Encoding: base64',
          '',
          ...(Buffer.from(text)
            .toString('base64')
            .match(/.{1,76}/g) ?? []),
          '',
        ].join('\n'),
      )
    }),
})
