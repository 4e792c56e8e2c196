/** Where Ollama answers, and the key that it asks for. */
import { useState } from 'react'
import type { OllamaAccess } from '../../../../main/connectors/ollama/connector'
import { OS } from '../../../ui/format'
import { Checkbox, Field, Input } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

const LOCAL = 'http://127.0.0.1:11434'

export interface OllamaServerFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: Pick<OllamaAccess, 'url' | 'key'>
}

export function OllamaServerForm({ access, ...form }: OllamaServerFormProps) {
  const [url, setUrl] = useState(access.url)
  const [typed, setKey] = useState('')
  const [remove, setRemove] = useState(false)
  const address = url.trim()
  const key = typed.trim()
  const text = { mono: true, spellCheck: false, autoComplete: 'off' }
  return (
    <SetupForm
      {...form}
      input={address ? { url: address, ...(key ? { key } : remove && { clearKey: true }) } : null}
    >
      <Field label="Server address">
        <Input {...text} placeholder={LOCAL} value={url} onChange={event => setUrl(event.target.value)} />
      </Field>
      <Field label="API key (optional)">
        <Input
          {...text}
          type="password"
          placeholder={
            access.key ? 'Saved — paste a new one to replace it' : 'Only for a remote server or ollama.com'
          }
          value={typed}
          onChange={event => setKey(event.target.value)}
        />
      </Field>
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
