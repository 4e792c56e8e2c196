// Keeps the test account with which the validation signs in to the product. It lies encrypted on this computer, and only the
// browser gets it.

import { fail, ok, type Result } from '../../../core/result'
import { readSealedFile, removeSealedFile, writeSealedFile } from '../../../core/sealed-file'
import { dotenvValue } from '../../../integrations'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import type { TestAccount } from '../records'

const MAX = { username: 200, password: 500 }

const fileOf = (projectId: string) => projectFile('stage09', projectId, 'account.bin')

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** Checks what the user has typed. */
export function parseAccount(value: unknown): Result<TestAccount> {
  const typed = isObject(value) ? value : {}
  const username = textOf(typed.username).trim()
  const password = textOf(typed.password)
  const refused = refusalOf({ username, password })
  return refused ? fail('validation_failed', refused) : ok({ username, password })
}

function refusalOf({ username, password }: TestAccount): string | null {
  if (!username) return 'Type the test account’s username or email.'
  if (!password) return 'Type the test account’s password.'
  if (username.length > MAX.username) return `The username is longer than ${MAX.username} characters.`
  if (password.length > MAX.password) return `The password is longer than ${MAX.password} characters.`
  if (/[\r\n]/.test(username + password)) return 'The username and the password can’t have line breaks.'
  return [username, password].some(value => dotenvValue(value) === null)
    ? `A value with ', " and \` together can’t go to the browser’s secrets file: use another password for the test account.`
    : null
}

/** Null: there is none, or it can't be decrypted. */
export async function readAccount(projectId: string): Promise<TestAccount | null> {
  const stored = await readSealedFile(fileOf(projectId))
  if (!isObject(stored)) return null
  const username = textOf(stored.username)
  const password = textOf(stored.password)
  return username && password ? { username, password } : null
}

/** Saves the account. Null removes the one that is there. */
export async function writeAccount(projectId: string, account: TestAccount | null): Promise<Result<null>> {
  if (account) return writeSealedFile(fileOf(projectId), account)
  try {
    removeSealedFile(fileOf(projectId))
    return ok(null)
  } catch (error) {
    return fail('save_failed', (error as Error).message)
  }
}
