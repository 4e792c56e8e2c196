/** Which of the server’s models OpenCode runs on. */
import type { OllamaAccess } from '../../../../common/connections'
import { Field, Select } from '../../../ui/kit'
import { Note } from '../pieces'
import { describe } from './model-label'

interface OllamaModelPickerProps {
  access: Pick<OllamaAccess, 'models' | 'chosen'>
  disabled: boolean
  /** Null: automatic. */
  onChoose: (model: string | null) => void
}

export function OllamaModelPicker({ access, disabled, onChoose }: OllamaModelPickerProps) {
  const { models, chosen } = access
  const coding = models.filter(({ toolUse }) => toolUse)
  const others = models.length - coding.length
  return (
    <>
      <Field label="Default model">
        <Select
          value={chosen ?? ''}
          disabled={disabled}
          onChange={event => onChoose(event.target.value || null)}
        >
          <option value="">Automatic ({coding[0]?.name})</option>
          {coding.map(model => (
            <option key={model.name} value={model.name}>
              {describe(model)}
            </option>
          ))}
          {chosen && !coding.some(({ name }) => name === chosen) && (
            <option value={chosen}>{chosen} (no longer on the server)</option>
          )}
        </Select>
      </Field>
      {others > 0 && (
        <Note>
          {others} other {others === 1 ? 'model doesn’t' : 'models don’t'} call tools (embeddings, chat-only)
          and can’t drive an agent.
        </Note>
      )}
    </>
  )
}
