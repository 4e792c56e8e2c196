/** The form for the token of the Slack app's bot. */
import { useState } from 'react'
import { OS } from '../../../ui/format'
import { TextEntry } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

interface TokenFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  /** Whether there is a token already. It is checked again when no other is typed. */
  saved: boolean
  /** Puts the focus in the field. Not at the first setup, where the user has to create an app first. */
  focused: boolean
}

export function TokenForm({ saved, focused, ...form }: TokenFormProps) {
  const [token, setToken] = useState('')
  return (
    <SetupForm {...form} input={token.trim() || saved ? { token: token.trim() } : null}>
      <TextEntry
        label="Bot User OAuth Token"
        type="password"
        autoFocus={focused}
        placeholder={saved ? 'Blank keeps the current token' : 'xoxb-…'}
        value={token}
        onChange={setToken}
      />
      <Note>
        The token stays encrypted {OS.inKeychain} and only ever goes to Slack. Messages go out as the app’s
        bot, never in your name.
      </Note>
    </SetupForm>
  )
}
