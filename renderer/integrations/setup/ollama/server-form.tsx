/** Where Ollama answers, and the key that it asks for. */
import { useState } from 'react'
import type { OllamaAccess } from '../../../../common/connections'
import { useKeepsSecrets } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Checkbox, TextEntry } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

const LOCAL = 'http://127.0.0.1:11434'

interface OllamaServerFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: Pick<OllamaAccess, 'url' | 'key'>
}

export function OllamaServerForm({ access, ...form }: OllamaServerFormProps) {
  const [url, setUrl] = useState(access.url)
  const [typed, setKey] = useState('')
  const [remove, setRemove] = useState(false)
  const keeps = useKeepsSecrets()
  const address = url.trim()
  const key = typed.trim()
  return (
    <SetupForm
      {...form}
      open
      input={address ? { url: address, ...(key ? { key } : remove && { clearKey: true }) } : null}
    >
      <TextEntry label="Server address" placeholder={LOCAL} value={url} onChange={setUrl} />
      <TextEntry
        label="API key (optional)"
        type="password"
        disabled={!keeps}
        placeholder={
          access.key ? 'Saved — paste a new one to replace it' : 'Only for a remote server or ollama.com'
        }
        value={typed}
        onChange={setKey}
      >
        <KeychainNeeded />
      </TextEntry>
      {access.key && (
        <Checkbox
          label="Remove the saved key"
          checked={remove && !key}
          disabled={key !== ''}
          onChange={event => setRemove(event.target.checked)}
        />
      )}
      <Note>
        Ollama on {OS.thisDevice} answers at {LOCAL} and needs no key. A key stays encrypted {OS.inKeychain}{' '}
        and only goes to this address.
      </Note>
    </SetupForm>
  )
}
