/** The form for the API key of the Obsidian plugin, which serves the vault. */
import { useState } from 'react'
import { OS } from '../../../ui/format'
import { TextEntry } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'
import { PLUGIN } from './words'

interface KeyFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  /** Whether there is a key already, which this one replaces. */
  saved: boolean
}

export function KeyForm({ saved, ...form }: KeyFormProps) {
  const [typedKey, setTypedKey] = useState('')
  const key = typedKey.trim()
  return (
    <SetupForm {...form} input={key ? { key } : null}>
      <TextEntry
        label="API key"
        type="password"
        autoFocus
        placeholder={saved ? 'Paste the new key' : 'Paste the key from the plugin’s settings'}
        value={typedKey}
        onChange={setTypedKey}
      />
      <Note>
        In Obsidian: Settings → {PLUGIN} → API Key. Plovin trusts the certificate the plugin serves now, keeps
        both encrypted {OS.inKeychain}, and only sends the key to Obsidian.
      </Note>
    </SetupForm>
  )
}
