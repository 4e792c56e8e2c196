/** The form for a server's name and login. */
import { useState } from 'react'
import type { SshFacts, SshServerView } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { Field, Input } from '../../../ui/kit'
import { loginInput, loginOf, Note, SetupForm, type SetupFormProps, SshLoginFields } from '../pieces'

interface ServerFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: SshFacts
  /** Null for a new server. */
  saved: SshServerView | null
}

export function ServerForm({ access, saved, ...form }: ServerFormProps) {
  const [name, setName] = useState(saved?.name ?? '')
  // Passed as a function, so the login is derived from the saved server and the access facts only
  // on the first render, and typing isn't overwritten by later ones.
  const [login, setLogin] = useState(() => loginOf(saved, access))
  // A name of nothing but spaces counts as missing. Null here makes the whole input null, which
  // holds back saving. Otherwise the trimmed name is joined with the login, and the id goes along
  // only when a saved server is edited.
  const completeLogin = name.trim() ? loginInput(login) : null
  return (
    <SetupForm
      {...form}
      name={saved ? `Edit ${saved.name}` : 'Add a server'}
      saving="Logging in…"
      input={
        completeLogin && { save: { ...(saved && { id: saved.id }), name: name.trim(), ...completeLogin } }
      }
    >
      <Field label="Name">
        <Input
          autoFocus
          autoComplete="off"
          spellCheck={false}
          maxLength={40}
          placeholder="staging"
          value={name}
          onChange={event => setName(event.target.value)}
        />
      </Field>
      <SshLoginFields login={login} onChange={setLogin} saved={saved} access={access} />
      <Note>
        Plovin saves the server only after logging in to it with ssh. A new host key is pinned in
        ~/.ssh/known_hosts; the passphrase stays encrypted {OS.inKeychain}.
      </Note>
    </SetupForm>
  )
}
