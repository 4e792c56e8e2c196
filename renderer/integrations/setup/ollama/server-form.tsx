/** The form for the address of an Ollama server, and for its API key if it asks for one. */
import { useState } from 'react'
import type { OllamaAccess } from '../../../../common/connections'
import { useKeepsSecrets } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Checkbox, TextEntry } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

/**
 * Shown as the placeholder and in the note only; it is never sent unless the user types it or it
 * is the address that the form starts with.
 */
const LOCAL_ADDRESS = 'http://127.0.0.1:11434'

interface OllamaServerFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: Pick<OllamaAccess, 'url' | 'key'>
}

/**
 * The address is copied into the state when the form mounts, so a later status doesn't overwrite
 * what the user is typing. The saved key itself isn't put in the field: access only tells whether
 * there is one.
 */
export function OllamaServerForm({ access, ...form }: OllamaServerFormProps) {
  const [url, setUrl] = useState(access.url)
  const [typedKey, setTypedKey] = useState('')
  const [removesKey, setRemovesKey] = useState(false)
  const canKeepSecrets = useKeepsSecrets()
  const address = url.trim()
  const key = typedKey.trim()
  // A typed key wins over a ticked removal, so the two are never sent together. With neither, this
  // is false and spreads to nothing: the input is just the address and doesn't mention the key. A
  // blank address makes the whole input null.
  const keyChange = key ? { key } : removesKey && { clearKey: true }
  return (
    <SetupForm {...form} needsNoKeyStore input={address ? { url: address, ...keyChange } : null}>
      <TextEntry label="Server address" placeholder={LOCAL_ADDRESS} value={url} onChange={setUrl} />
      <TextEntry
        label="API key (optional)"
        type="password"
        disabled={!canKeepSecrets}
        placeholder={
          access.key ? 'Saved — paste a new one to replace it' : 'Only for a remote server or ollama.com'
        }
        value={typedKey}
        onChange={setTypedKey}
      >
        <KeychainNeeded />
      </TextEntry>
      {access.key && (
        <Checkbox
          label="Remove the saved key"
          checked={removesKey && !key}
          disabled={key !== ''}
          onChange={event => setRemovesKey(event.target.checked)}
        />
      )}
      <Note>
        Ollama on {OS.thisDevice} answers at {LOCAL_ADDRESS} and needs no key. A key stays encrypted{' '}
        {OS.inKeychain} and only goes to this address.
      </Note>
    </SetupForm>
  )
}
