/*
 * Sends one letter through a failing mail program and looks for it in the operator's folder.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { lettersMailedBy, lettersMailedOrKept } from './letters'

// `false` starts and ends with code 1, while the missing program never starts: the `exit` and the
// `error` event must both reject.
test.each([process.platform === 'win32' ? 'where' : 'false', 'no-such-program'])(
  'a letter that the mail program %s doesn’t take waits for the operator, and counts as not mailed',
  async program => {
    const folder = mkdtempSync(join(tmpdir(), 'letters-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const letters = lettersMailedOrKept(lettersMailedBy(program, 'plovin@example.com'), folder)
    const letter = { to: 'ines@example.com', subject: 'Your invite', text: 'Welcome' }
    // Both errors name the program.
    await expect(letters.send(letter)).rejects.toThrow(program)
    const [file = '', ...more] = readdirSync(folder)
    expect(more).toEqual([])
    expect(readFileSync(join(folder, file), 'utf8')).toContain('Welcome')
  },
)
