/** The questions that an agent waits for, one at a time. */
import { ArrowRight, Check, ChevronLeft, ChevronRight, Plus, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useRef } from 'react'
import type { Question } from '../../../../common/question-cards'
import type { AnswerItem } from '../../../../main/stages/definition/premise/records'
import { useDraft } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Button, cx, Icon, Textarea } from '../../../ui/kit'
import { useStageAgent } from '../../common'
import { Chip } from './chip'
import { useNumberKeys } from './number-keys'
import styles from './question-card.module.css'
import {
  answered,
  emptyDraft,
  formatAnswer,
  move,
  OTHER,
  pick,
  pickOther,
  type QuestionDraft,
  questionLabel,
} from './questions'
import { RankList } from './rank-list'

const HINT: Record<Question['kind'], string> = {
  single: 'Pick one',
  multiple: 'Pick all that apply',
  rank: 'Drag to re-order your priorities',
  text: 'Answer in a sentence or two',
}

interface QuestionCardProps {
  questions: Question[]
  /** The same for the same questions: what was answered so far is kept under it until it is sent. */
  draftKey: string
  sending: boolean
  /** Whether the answers were taken. */
  onSubmit: (answers: AnswerItem[]) => Promise<boolean>
  /** The user would rather answer in words of their own. */
  onDismiss: () => void
}

interface Progress {
  at: number
  drafts: QuestionDraft[]
}

export function QuestionCard({ questions, draftKey, sending, onSubmit, onDismiss }: QuestionCardProps) {
  const agent = useStageAgent()
  const [kept, keep] = useDraft<Progress | null>(`questions:${draftKey}`, null)
  const { at, drafts } =
    kept?.drafts.length === questions.length ? kept : { at: 0, drafts: questions.map(emptyDraft) }
  const question = questions[at]!
  const draft = drafts[at]!
  const last = at === questions.length - 1

  const withDraft = (change: Partial<QuestionDraft>) =>
    drafts.map((each, index) => (index === at ? { ...each, ...change } : each))
  const edit = (change: Partial<QuestionDraft>) =>
    keep({ at, drafts: withDraft({ skipped: false, ...change }) })
  const show = (index: number) => keep({ at: index, drafts })

  async function advance(next = drafts) {
    keep({ at: last ? at : at + 1, drafts: next })
    if (!last) return
    const sent = await onSubmit(
      questions.map((each, index) => ({
        id: each.id,
        question: questionLabel(each),
        answer: formatAnswer(each, next[index]!),
      })),
    )
    if (sent) keep(null)
  }

  const ready = answered(question, draft) && !sending
  const pressed = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    if (ready) void advance()
  }

  const body = useRef<HTMLDivElement>(null)
  const shown = useRef<number>(null)
  useEffect(() => {
    // Each question takes over the keyboard from the one before; the first only from nobody.
    const mayTake = shown.current === null ? document.activeElement === document.body : shown.current !== at
    if (mayTake) body.current!.querySelector<HTMLElement>('[data-first]')?.focus({ preventScroll: true })
    shown.current = at
  }, [at])

  return (
    <div>
      <div className={styles.caller}>
        <span className={styles.agent}>{agent.name}</span>
        <span data-tone="warning" className={styles.waits}>
          Needs your input
        </span>
      </div>
      <section aria-label="Questions" className={styles.card} onKeyDown={pressed}>
        <header className={styles.header}>
          <h3 title={question.title} className={styles.question}>
            {question.question}
            {question.optional && <span className={styles.optional}> (optional)</span>}
          </h3>
          {questions.length > 1 && (
            <div className={styles.steps}>
              <Button
                size="sm"
                variant="ghost"
                icon={ChevronLeft}
                aria-label="Previous question"
                disabled={at === 0}
                onClick={() => show(at - 1)}
              />
              <span>
                {at + 1} of {questions.length}
              </span>
              <Button
                size="sm"
                variant="ghost"
                icon={ChevronRight}
                aria-label="Next question"
                disabled={last}
                onClick={() => show(at + 1)}
              />
            </div>
          )}
          <Button
            size="sm"
            variant="ghost"
            icon={X}
            aria-label="Answer in your own words"
            title="Answer in your own words"
            onClick={onDismiss}
          />
        </header>
        <div ref={body}>
          {question.kind === 'text' && (
            <Textarea
              data-first
              rows={3}
              aria-label={question.question}
              placeholder="Your answer…"
              className={styles.answer}
              value={draft.text}
              onChange={event => edit({ text: event.target.value })}
            />
          )}
          {question.kind === 'rank' && (
            <RankList
              q={question}
              order={draft.order}
              onMove={(from, to) => edit({ order: move(draft.order, from, to) })}
            />
          )}
          {(question.kind === 'single' || question.kind === 'multiple') && (
            <Options question={question} draft={draft} onEdit={edit} />
          )}
        </div>
        <footer className={styles.footer}>
          <span className={styles.hint}>
            {HINT[question.kind]}
            {question.other && ' — or write your own'}
          </span>
          <Button
            size="sm"
            variant="ghost"
            disabled={sending}
            onClick={() => advance(withDraft({ skipped: true }))}
          >
            Skip
          </Button>
          <Button
            size="sm"
            variant="primary"
            icon={ArrowRight}
            loading={sending}
            disabled={!answered(question, draft)}
            aria-label={last ? 'Send answers' : 'Next question'}
            title={`${last ? 'Send answers' : 'Next question'} (${OS.shortcut('⌘↩')})`}
            onClick={() => advance()}
          />
        </footer>
      </section>
    </div>
  )
}

interface OptionsProps {
  question: Question
  draft: QuestionDraft
  onEdit: (change: Partial<QuestionDraft>) => void
}

/** Options to pick one or several of, and room for an answer that isn’t among them. */
function Options({ question, draft, onEdit }: OptionsProps) {
  const name = useId()
  const single = question.kind === 'single'
  const options = useRef<HTMLFieldSetElement>(null)
  useNumberKeys(index => {
    const option = options.current!.querySelectorAll<HTMLElement>(
      'input:is([type="radio"], [type="checkbox"])',
    )[index]
    option?.focus()
    option?.click()
  })
  return (
    <fieldset ref={options} aria-label={question.question}>
      {question.options.map((option, index) => {
        const on = draft.picked.includes(index)
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: options may be alike
          <label key={index} className={cx(styles.row, on && styles.picked)}>
            <input
              type={single ? 'radio' : 'checkbox'}
              name={name}
              checked={on}
              data-first={index === 0 || undefined}
              className={styles.unseen}
              onChange={() => onEdit({ picked: pick(question, draft, index) })}
            />
            <Chip on={on}>{on && !single ? <Icon icon={Check} size={12} strokeWidth={3} /> : index + 1}</Chip>
            <span className={styles.option}>{option}</span>
          </label>
        )
      })}
      {question.other && (
        <label className={styles.row}>
          <Chip on={draft.picked.includes(OTHER)}>
            <Icon icon={Plus} size={12} />
          </Chip>
          <input
            aria-label="Other answer"
            placeholder="Other…"
            className={styles.other}
            value={draft.other}
            onChange={({ target: { value } }) =>
              onEdit({ other: value, picked: pickOther(question, draft, value) })
            }
          />
        </label>
      )}
    </fieldset>
  )
}
