/** Lets the user choose which of the Ollama server’s models OpenCode runs on. */
import type { OllamaAccess } from '../../../../common/connections'
import { Field, Select } from '../../../ui/kit'
import { Note } from '../pieces'
import { describe } from './model-label'

interface OllamaModelPickerProps {
  /**
   * The models include those that can't call tools: the picker filters them itself and needs them
   * for its count.
   */
  access: Pick<OllamaAccess, 'models' | 'chosen'>
  disabled: boolean
  /** With null, the application picks the model. */
  onChoose: (model: string | null) => void
}

/**
 * An empty option value stands for null in both directions, as a select holds only strings. A
 * chosen model that isn't among the usable ones gets an option of its own, so the select still
 * shows the saved choice. The automatic option names the first usable model, so the panel renders
 * this only if there is at least one.
 */
export function OllamaModelPicker({ access, disabled, onChoose }: OllamaModelPickerProps) {
  const { models, chosen } = access
  const usableModels = models.filter(({ toolUse }) => toolUse)
  const unusableCount = models.length - usableModels.length
  return (
    <>
      <Field label="Default model">
        <Select
          value={chosen ?? ''}
          disabled={disabled}
          onChange={event => onChoose(event.target.value || null)}
        >
          <option value="">Automatic ({usableModels[0]?.name})</option>
          {usableModels.map(model => (
            <option key={model.name} value={model.name}>
              {describe(model)}
            </option>
          ))}
          {chosen && !usableModels.some(({ name }) => name === chosen) && (
            <option value={chosen}>{chosen} (no longer on the server)</option>
          )}
        </Select>
      </Field>
      {unusableCount > 0 && (
        <Note>
          {unusableCount} other {unusableCount === 1 ? 'model doesn’t' : 'models don’t'} call tools
          (embeddings, chat-only) and can’t drive an agent.
        </Note>
      )}
    </>
  )
}
