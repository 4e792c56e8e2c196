// The workspace's name, its members and their roles.

import { isRole } from '../../../common/roles'
import { exact } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import type { WorkspaceMember, WorkspaceRecord, WorkspaceRole } from '../account-records'
import { call, idempotent, path } from '../service/client'
import { orGone } from '../service/older-service'
import { readPages } from '../service/pages'

const EMAIL = /^[^\s@,;]+@[^\s@,;]+\.[^\s@,;]+$/

const invalid = (message: string) => fail('validation_failed', message)

export const noName = () => invalid('Enter a name for the workspace.')

export async function rename(name: string): Promise<Result<WorkspaceRecord>> {
  // A name of blanks counts as empty and is refused without a request. Otherwise the trimmed name
  // is sent.
  if (!name.trim()) return noName()
  return call('PATCH', '/workspace', { name: name.trim() })
}

export const members = () => readPages<WorkspaceMember>('/workspace/members', { limit: '100' })

export const roles = () => call<WorkspaceRole[]>('GET', '/workspace/roles')

/** Invites several addresses, one after the other. When one is refused, those before it stay invited. */
export async function invite(addresses: string, role: unknown): Promise<Result<WorkspaceMember[]>> {
  if (!isRole(role)) return invalid('Pick a role for the invite.')
  const words = addresses.toLowerCase().split(/[\s,;]+/)
  const emails = [...new Set(words.filter(Boolean))]
  if (!emails.length) return invalid('Enter at least one e-mail address.')
  // Every address is checked before the first is sent, so a typing error in the last one leaves
  // nobody invited.
  const invalidEmail = emails.find(email => !EMAIL.test(email))
  if (invalidEmail) return invalid(`“${invalidEmail}” isn’t an e-mail address.`)

  const invited: WorkspaceMember[] = []
  for (const email of emails) {
    // Not redacted: the vault may have the same address, as the login of a mail server.
    const body = { email: exact(email), role }
    const answer = await call<WorkspaceMember>('POST', '/workspace/members', body, idempotent())
    if (!answer.ok) {
      const { code, message, data } = answer.error
      const reason =
        code === 'conflict' ? `${email} is already a member or has a pending invite.` : `${email}: ${message}`
      // The error keeps the code and data of the refused request, but of the members already
      // invited it gives just the number, as in “Invited 1; …”. The caller has to read the members
      // again to show them.
      return fail(code, invited.length ? `Invited ${invited.length}; ${reason}` : reason, data)
    }
    invited.push(answer.data)
  }
  return ok(invited)
}

export async function setRole(memberId: string, role: unknown): Promise<Result<WorkspaceMember>> {
  // The role comes from the window unchecked. An unknown one ends here, before a request is made.
  if (!isRole(role)) return invalid('Pick a role.')
  return call('PATCH', path`/workspace/members/${memberId}`, { role })
}

export const remove = (memberId: string) => orGone(call<null>('DELETE', path`/workspace/members/${memberId}`))

export const resend = (memberId: string) =>
  call<WorkspaceMember>('POST', path`/workspace/members/${memberId}/resend`)

/** The text of an invitation, to be passed on by hand. */
export const letter = (memberId: string) =>
  call<{ text: string }>('POST', path`/workspace/members/${memberId}/letter`)
