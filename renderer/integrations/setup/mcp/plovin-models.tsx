/** Lets the user choose the default model of the Plovin Platform: steps run on it when nothing else is chosen. */
import { TriangleAlert } from 'lucide-react'
import type { PlovinModels } from '../../../../main/integrations/answers'
import { useAction, useApi } from '../../../ui/data'
import { Field, Loading, Select } from '../../../ui/kit'
import { Note, Section } from '../pieces'
import styles from './mcp.module.css'
import { describe } from './model-label'

/**
 * Taken from the hook itself, so the field's props follow when the hook's answer changes.
 */
type PlovinModelsState = ReturnType<typeof usePlovinModels>

/**
 * Joins reading the models and saving the choice into one state. `set` is held back from the
 * answer, so a component changes the data only through `choose`.
 */
export function usePlovinModels() {
  const { integrations } = window.plovin!
  const { set, ...loaded } = useApi<PlovinModels>(
    'integrations.plovinModels',
    integrations.plovinModels,
    [],
    {
      failure: 'Couldn’t read the Plovin Platform’s models.',
    },
  )
  const saving = useAction<'model'>()
  return {
    ...loaded,
    saving: saving.busy !== null,
    error: saving.error ?? loaded.error,
    /** With an empty id, the platform picks the model. Answers whether the choice was saved. */
    async choose(id: string) {
      const saved = await saving.run(
        'model',
        () => integrations.plovinSetModel(id || null),
        'Couldn’t save the default model.',
      )
      // The answer to a save replaces the loaded data, so the chosen and the effective model
      // change together without a second read. After a failed save the old data stays, and the
      // menu still shows the earlier choice.
      if (saved.ok) set(saved.data)
      return saved.ok
    },
  }
}

interface PlovinModelFieldProps {
  state: PlovinModelsState
  onSaved?: () => void
}

export function PlovinModelField({ state, onSaved }: PlovinModelFieldProps) {
  const { data, loading, saving, choose } = state
  if (loading) return <Loading>Reading the models…</Loading>

  // There may be no data, as after a failed read. The defaults then leave out the menu and the
  // caption, and only the problem is shown.
  const { models = [], chosen = null, effective = null } = data ?? {}
  // A failed save or read comes before the error that the data itself carries.
  const problem = state.error ?? data?.error
  const save = async (id: string) => {
    if (await choose(id)) onSaved?.()
  }
  // A chosen model that is missing from the list gets an option of its own; otherwise the menu's
  // value would match none. If "a" is chosen but only "b" is served and in effect, the menu shows
  // "a (no longer served)" and the caption says that "b" was picked automatically.
  return (
    <div className={styles.models}>
      {models.length > 0 && (
        <Field label="Default model">
          <Select value={chosen ?? ''} disabled={saving} onChange={event => save(event.target.value)}>
            <option value="">Automatic ({models[0]!.id})</option>
            {models.map(model => (
              <option key={model.id} value={model.id}>
                {describe(model)}
              </option>
            ))}
            {chosen && !models.some(({ id }) => id === chosen) && (
              <option value={chosen}>{chosen} (no longer served)</option>
            )}
          </Select>
        </Field>
      )}
      {effective && (
        <p className={styles.caption}>
          Steps run on <code>{effective}</code>
          {chosen !== effective && ' (picked automatically)'}.
        </p>
      )}
      {saving && <Loading>Saving…</Loading>}
      {problem && (
        <Note tone="warning" icon={TriangleAlert}>
          {problem}
        </Note>
      )}
    </div>
  )
}

interface PlovinModelPickerProps {
  /** Whether the workspace has the Plovin Platform as connected. */
  connected: boolean
  onSaved: () => void
}

/**
 * Holds the state here rather than in the field, since the caption needs the same data. The choice
 * can be saved without a connection, but `onSaved` is then left out.
 */
export function PlovinModelPicker({ connected, onSaved }: PlovinModelPickerProps) {
  const state = usePlovinModels()
  return (
    <Section title="Default model">
      <p className={styles.caption}>
        What LLM steps fall back to, and what OpenCode runs on when no other coding agent is connected
        {state.data?.opencode.provider === 'ollama' &&
          ' — except that OpenCode runs on Ollama now, as chosen in Settings › AI models'}
        .
      </p>
      <PlovinModelField state={state} onSaved={connected ? onSaved : undefined} />
    </Section>
  )
}
