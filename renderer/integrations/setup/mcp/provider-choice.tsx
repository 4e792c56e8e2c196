/** Lets the user choose whether OpenCode runs on the Plovin Platform or on Ollama, and if the other one stands in. */
import { TriangleAlert } from 'lucide-react'
import type { ModelProvider, OllamaAccess } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { Checkbox, cx, RadioCard } from '../../../ui/kit'
import { Note } from '../pieces'
import styles from './mcp.module.css'

type ProviderAccess = Pick<
  OllamaAccess,
  'primary' | 'fallback' | 'saved' | 'effective' | 'local' | 'reachable'
>

interface ProviderChoiceProps {
  access: ProviderAccess
  disabled: boolean
  onSave: (change: { primary: ModelProvider } | { fallback: boolean }) => void
  layout?: 'stack' | 'row'
}

/**
 * Keeps no state of its own: a click only calls `onSave` with the one setting that changes, and
 * the cards and the checkbox follow `access`. A new choice therefore shows once the parent passes
 * it back in.
 */
export function ProviderChoice({ access, disabled, onSave, layout = 'stack' }: ProviderChoiceProps) {
  const { primary, fallback, saved, effective: ollamaModel, reachable } = access
  const isOnOllama = primary === 'ollama'
  const primaryName = isOnOllama ? 'Ollama' : 'the Plovin Platform'
  // The fallback is the provider that isn't the primary one, so the checkbox's label changes with
  // the choice: with Ollama as primary, it reads "Fall back to the Plovin Platform".
  const otherName = isOnOllama ? 'the Plovin Platform' : 'Ollama'
  // Both cards share one `name`, which makes them a single radio group.
  const card = (value: ModelProvider) => ({
    name: 'opencode-provider',
    value,
    checked: primary === value,
    onChange: () => onSave({ primary: value }),
  })
  // The two limits differ: choosing Ollama takes a saved setup and a model, while the fallback
  // takes only the setup.
  return (
    <fieldset
      aria-label="OpenCode’s provider"
      className={cx(styles.models, layout === 'stack' && styles.framed)}
    >
      {layout === 'stack' && <p className={styles.heading}>OpenCode runs on</p>}
      <div className={cx(styles.cards, layout === 'row' && styles.sideBySide)}>
        <RadioCard
          {...card('plovin_platform')}
          title="Plovin Platform"
          description="Its catalog’s models, with your Plovin credits."
          disabled={disabled}
        />
        <RadioCard
          {...card('ollama')}
          title="Ollama"
          description={ollamaText(access)}
          disabled={disabled || !saved || !ollamaModel}
        />
      </div>
      <Checkbox
        checked={fallback}
        disabled={disabled || !saved}
        onChange={event => onSave({ fallback: event.target.checked })}
        label={`Fall back to ${otherName}`}
        description={
          fallback
            ? `When ${primaryName} can’t take a turn (it isn’t running, it has no model, its key is refused, the service is down), ${otherName} runs it, and the stage’s log says why.`
            : `Off: a turn ${primaryName} can’t take fails, and the stage shows why.`
        }
      />
      {isOnOllama && !reachable && (
        <Note tone="warning" icon={TriangleAlert}>
          {fallback
            ? 'Ollama isn’t answering: turns run on the Plovin Platform until it does.'
            : 'Ollama isn’t answering: OpenCode’s turns fail until it does.'}
        </Note>
      )}
    </fieldset>
  )
}

/**
 * The first thing that is lacking decides the text. With a setup but no model, it depends on
 * whether Ollama answers. With a model, the text names it even if Ollama can't be reached; the
 * note below the checkbox tells of that, and only while Ollama is the primary provider.
 */
function ollamaText({ saved, effective: model, local, reachable }: ProviderAccess) {
  if (!saved) return 'Set up Ollama first.'
  if (!model) return reachable ? 'Needs a model that calls tools.' : 'Isn’t answering.'
  const place = local ? `, on ${OS.thisDevice}` : ''
  return `${model}${place} — no Plovin credits.`
}
