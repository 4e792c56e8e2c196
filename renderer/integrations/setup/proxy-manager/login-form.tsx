/** The form for the address and login of an Nginx Proxy Manager. */
import { useState } from 'react'
import type { ProxyManager } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { TextEntry } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps, sameAddress } from '../pieces'

/**
 * Holds the typed address, email and password, and turns them into the input that SetupForm sends
 * to the tool, or null while something is missing. A blank password counts as complete only while
 * the login is still the saved one, and is then left out of the input.
 */
interface LoginFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  saved: ProxyManager
  /** Puts the focus in the first field: the user has opened the form to type. */
  focused: boolean
}

export function LoginForm({ saved, focused, ...form }: LoginFormProps) {
  // The saved values only fill the fields on mount, so a later status doesn't overwrite what the
  // user is typing.
  const [url, setUrl] = useState(saved.url ?? '')
  const [email, setEmail] = useState(saved.email ?? '')
  const [password, setPassword] = useState('')

  const address = url.trim()
  const user = email.trim()
  const keepsPassword = sameAddress(saved.url, address) && saved.email === user
  // This is the last truthy or first falsy operand, not always a boolean, so use it only as a
  // condition.
  const isComplete = address && user && (password || keepsPassword)

  return (
    <SetupForm
      {...form}
      input={isComplete ? { url: address, email: user, ...(password && { password }) } : null}
    >
      <TextEntry
        label="Address"
        autoFocus={focused}
        placeholder="https://proxy.example.com"
        value={url}
        onChange={setUrl}
      />
      <TextEntry
        label="Email"
        type="email"
        placeholder="plovin@example.com"
        value={email}
        onChange={setEmail}
      />
      <TextEntry
        label="Password"
        type="password"
        placeholder={keepsPassword ? 'Blank keeps the current password' : 'The user’s password'}
        value={password}
        onChange={setPassword}
      />
      <Note>
        Use a dedicated user with “Manage” on Proxy Hosts and SSL Certificates, without two-factor
        authentication. The password stays encrypted {OS.inKeychain} and only ever goes to your Nginx Proxy
        Manager.
      </Note>
    </SetupForm>
  )
}
