/** The brief as a form: what the user knows of the brand already. The agent infers what is left blank. */
import { Check, Plus, X } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { BRAND_LIMITS } from '../../../../main/core/bridge/brand'
import type { IdentityBrief } from '../../../../main/stages/design/identity/records'
import { Button, Field, Icon, Input, Textarea, type TextareaProps } from '../../../ui/kit'
import styles from './brief.module.css'

/** In characters. */
const LONGEST_TONE_WORD = 30
const INFERRED_WHEN_BLANK = 'Inferred from SPEC.md when blank'

interface BriefFormProps {
  /**
   * The parent holds the draft. Apart from the tone word being typed, no text of the brief is kept
   * in here.
   */
  draft: IdentityBrief
  onDraft: (draft: IdentityBrief) => void
}

export function BriefForm({ draft, onDraft }: BriefFormProps) {
  // Merges one change into the draft of this render and hands up the whole brief. Two calls from
  // the same render would both start from the same draft, and the second would undo the first, so
  // fields that change together belong in one call.
  const set = (change: Partial<IdentityBrief>) => onDraft({ ...draft, ...change })
  return (
    <div className={styles.form}>
      <Field label="Brand name">
        <Input
          maxLength={BRAND_LIMITS.brandName}
          value={draft.brandName}
          onChange={event => set({ brandName: event.target.value })}
        />
      </Field>
      <Field label="Category">
        <GrowingLine
          placeholder={INFERRED_WHEN_BLANK}
          value={draft.category}
          onLine={category => set({ category })}
        />
      </Field>
      <Field label="Audience">
        <GrowingLine
          placeholder={INFERRED_WHEN_BLANK}
          value={draft.audience}
          onLine={audience => set({ audience })}
        />
      </Field>
      <Tone words={draft.tone} onWords={tone => set({ tone })} />
      <Constraints items={draft.constraints} onItems={constraints => set({ constraints })} />
    </div>
  )
}

/**
 * `onChange` is left out so that callers get the text through `onLine` alone, after its line
 * breaks are gone. The other props are spread last in `GrowingLine`, so one of the same name
 * replaces its default there.
 */
interface LineProps extends Omit<TextareaProps, 'value' | 'onChange'> {
  value: string
  /**
   * Enter is held back, but pasted text can still bring line breaks. Each run of them, with the
   * spaces around it, becomes one space: "calm \n  blue" arrives as "calm blue".
   */
  onLine: (text: string) => void
}

/** Text without line breaks, in a field that grows with it so that all of it is seen. */
const GrowingLine = ({ onLine, ...field }: LineProps) => (
  <Textarea
    rows={1}
    maxLength={BRAND_LIMITS.line}
    className={styles.growing}
    onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
    onChange={event => onLine(event.target.value.replace(/\s*\n\s*/g, ' '))}
    {...field}
  />
)

interface ToneProps {
  /**
   * No two may be equal: a word is its own React key, and removing one filters the list by its
   * text.
   */
  words: readonly string[]
  onWords: (words: string[]) => void
}

function Tone({ words, onWords }: ToneProps) {
  const [typed, setTyped] = useState('')

  // Runs on Enter, on a comma and when the field loses focus, so a word that was typed but not
  // confirmed is still taken.
  function add() {
    // Pasted text may end in a comma: "Warm , " is trimmed to "Warm ,", loses the comma and is
    // trimmed again to "Warm".
    const word = typed.trim().replace(/,$/, '').trim()
    // Capitals don't count: with "Warm" in the list, "warm" is a repeat.
    const isRepeated = words.some(other => other.toLowerCase() === word.toLowerCase())
    // The field is emptied even if the word is refused. After Enter, the later blur then finds
    // nothing left to add.
    setTyped('')
    if (word && !isRepeated && words.length < BRAND_LIMITS.tone) onWords([...words, word])
  }

  function onKeyDown(event: KeyboardEvent) {
    // Enter only ends the composing of a character, as in Japanese.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' || event.key === ',') {
      // Keeps the comma itself out of the field, and Enter from doing anything else.
      event.preventDefault()
      add()
    } else if (event.key === 'Backspace' && !typed && words.length) {
      // Backspace takes away the last word only when the field is empty; otherwise it deletes
      // typed text as usual.
      onWords(words.slice(0, -1))
    }
  }

  return (
    <Field label="Tone">
      {words.length > 0 && (
        <ul aria-label="Tone words" className={styles.words}>
          {words.map(word => (
            <li key={word} className={styles.word}>
              <span className={styles.cut}>{word}</span>
              <button
                type="button"
                aria-label={`Remove ${word}`}
                className={styles.remove}
                onClick={() => onWords(words.filter(other => other !== word))}
              >
                <Icon icon={X} size={12} />
              </button>
            </li>
          ))}
        </ul>
      )}
      <Input
        aria-label="Add a tone word"
        maxLength={LONGEST_TONE_WORD}
        placeholder={words.length ? 'Add…' : 'Warm, Direct… (inferred when blank)'}
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={add}
      />
    </Field>
  )
}

interface ConstraintsProps {
  items: readonly string[]
  /**
   * Gets a whole new list each time. `with` and `toSpliced` copy, so the draft's own array is
   * never altered.
   */
  onItems: (items: string[]) => void
}

/**
 * With the index as key, a row keeps its field and its focus while its text changes; a key made of
 * the text would mount a new field at each keystroke. "Add constraint" appends an empty text, and
 * the row mounted for it takes the focus because it is empty.
 */
const Constraints = ({ items, onItems }: ConstraintsProps) => (
  <fieldset className={styles.group}>
    <legend className={styles.legend}>Constraints</legend>
    {items.map((item, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a constraint is its place
      <div key={index} className={styles.constraint}>
        <Icon icon={Check} size={13} className={styles.check} />
        <GrowingLine
          aria-label={`Constraint ${index + 1}`}
          autoFocus={!item}
          value={item}
          onLine={text => onItems(items.with(index, text))}
        />
        <Button
          size="sm"
          variant="ghost"
          icon={X}
          aria-label="Remove constraint"
          onClick={() => onItems(items.toSpliced(index, 1))}
        />
      </div>
    ))}
    {items.length < BRAND_LIMITS.constraints && (
      <Button variant="link" icon={Plus} onClick={() => onItems([...items, ''])}>
        Add constraint
      </Button>
    )}
  </fieldset>
)
