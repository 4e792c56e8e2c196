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
  /** The one-time link that stands in the text, if any. */
  link?: string
}

export interface Letters {
  /** Whether letters go out by e-mail. If not, people are told another way to get theirs. */
  byMail: boolean
  send(letter: Letter): Promise<void>
}

/**
 * Sends nothing, and opens the letter's link on this computer. For the services that are embedded in the application.
 */
export const lettersInBrowser = (open: (address: string) => unknown): Letters => ({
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

/** Writes each letter into a file, for the server's operator to pass on. `why` begins the line that tells them so. */
export const lettersInFolder = (folder: string, why = 'There is no mail program'): Letters => ({
  byMail: false,
  async send({ to, subject, text }) {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const recipient = to.replace(/[^a-z0-9@.-]/g, '_').slice(0, 100)
    const file = join(folder, `${recipient}-${randomBytes(4).toString('hex')}.txt`)
    await writeFile(file, `To: ${to}\n${subject}\n\n${text}\n`, { mode: 0o600, flag: 'wx' })
    console.log(`${why}, so the letter “${subject}” to ${to} lies in ${file}. Pass it on to them.`)
  },
})

/**
 * Mails letters, and writes those that can't be mailed into the
 * folder. Sending them still fails, so that people are told.
 */
export const lettersMailedOrKept = (mail: Letters, folder: string): Letters => ({
  byMail: true,
  async send(letter) {
    try {
      await mail.send(letter)
    } catch (error) {
      await lettersInFolder(folder, 'The mail program failed').send(letter)
      throw error
    }
  },
})

/**
 * Mails letters with a program that works like sendmail: it
 * takes the recipient as an argument, and reads the message.
 */
export const lettersMailedBy = (program: string, from: string): Letters => ({
  byMail: true,
  send: letter =>
    new Promise((resolve, reject) => {
      const mail = spawn(program, ['-i', '-f', from, '--', letter.to], {
        stdio: ['pipe', 'ignore', 'inherit'],
        timeout: 60_000,
      })
      mail.on('error', reject)
      mail.on('exit', code => (code === 0 ? resolve() : reject(new Error(`${program} ended with ${code}`))))
      // When the program ends early, writing to it fails as well. Its exit code says more.
      mail.stdin.on('error', () => {})
      mail.stdin.end(asMail(letter, from))
    }),
})

/** The letter with the head of an e-mail. Lines of its base64 may have 76 characters. */
function asMail({ to, subject, text }: Letter, from: string): string {
  const textInBase64 = Buffer.from(text).toString('base64')
  return [
    `From: Plovin Arbenza <${from}>`,
    `To: <${to}>`,
    `Subject: ${subject}`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: base64',
    '',
    ...(textInBase64.match(/.{1,76}/g) ?? []),
    '',
  ].join('\n')
}
