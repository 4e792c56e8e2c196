/** The card on which the user answers an agent’s questions, one at a time. */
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
  moveItem,
  OTHER,
  picksAfter,
  picksWithOwnAnswer,
  type QuestionDraft,
  questionLabel,
} from './questions'
import { RankList } from './rank-list'

/**
 * Typed as a record over all kinds, so a new kind of question won't compile until it has a hint
 * here. The footer adds “ — or write your own” after it when the question has `other`.
 */
const HINT: Record<Question['kind'], string> = {
  single: 'Pick one',
  multiple: 'Pick all that apply',
  rank: 'Drag to re-order your priorities',
  text: 'Answer in a sentence or two',
}

interface QuestionCardProps {
  questions: Question[]
  /** Names these questions. What the user has answered is kept under it until it is sent. */
  draftKey: string
  sending: boolean
  /** Answers whether the answers were taken. */
  onSubmit: (answers: AnswerItem[]) => Promise<boolean>
  /** The user would rather answer in a message. */
  onDismiss: () => void
}

/** Kept in the browser’s storage until the answers are sent. */
interface Progress {
  /** The index of the question on the card. */
  at: number
  /**
   * One draft for each question, in the same order as `questions`: the two are matched by index,
   * not by id.
   */
  drafts: QuestionDraft[]
}

export function QuestionCard({ questions, draftKey, sending, onSubmit, onDismiss }: QuestionCardProps) {
  const agent = useStageAgent()
  const [progress, setProgress] = useDraft<Progress | null>(`questions:${draftKey}`, null)
  // Stored progress is used only if it has as many drafts as there are questions. Otherwise, or
  // when nothing is stored, the card starts at the first question with empty drafts. Nothing but
  // the number is compared, so it is up to `draftKey` to tell apart two sets of the same size.
  const isProgressValid = progress?.drafts.length === questions.length
  const { at: current, drafts } = isProgressValid ? progress : { at: 0, drafts: questions.map(emptyDraft) }
  // `questions` must not be empty, and `at` must stay within it: both lookups rely on that.
  const question = questions[current]!
  const draft = drafts[current]!
  const isLast = current === questions.length - 1

  // Builds a new list in which only the current draft differs, and stores nothing. "Skip" hands
  // this list straight to `advance`, because `drafts` still holds the old values during this
  // render.
  const withChange = (change: Partial<QuestionDraft>) =>
    drafts.map((other, index) => (index === current ? { ...other, ...change } : other))
  // Editing a skipped question takes the skip back. Without that, `formatAnswer` would go on
  // giving null for it, whatever the user had typed.
  const edit = (change: Partial<QuestionDraft>) =>
    setProgress({ at: current, drafts: withChange({ skipped: false, ...change }) })

  /** Goes on to the next question. After the last one, all answers are sent. */
  async function advance(finalDrafts = drafts) {
    // Stored before anything is sent, so that the answers and the place outlast a failed submit.
    // On the last question `at` stays put: one more would point past the end of `questions`.
    setProgress({ at: isLast ? current : current + 1, drafts: finalDrafts })
    if (!isLast) return
    // Each question gets an item, also one that was skipped or passed over with the arrows: its
    // answer is null. The answers come from `finalDrafts`, since `drafts` doesn't know of a skip
    // made just now.
    const wasTaken = await onSubmit(
      questions.map((asked, index) => ({
        id: asked.id,
        question: questionLabel(asked),
        answer: formatAnswer(asked, finalDrafts[index]!),
      })),
    )
    // If the answers weren't taken, the drafts stay, and the user can send them again from the
    // last question.
    if (wasTaken) setProgress(null)
  }

  const advanceByKey = (event: KeyboardEvent) => {
    // Enter alone is left to the field that has the focus, where it starts a new line in a text
    // area.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    // The shortcut doesn't go through the button, so it has to check by itself that there is an
    // answer and that nothing is being sent. Otherwise a second press could submit the same
    // answers twice.
    if (answered(question, draft) && !sending) void advance()
  }

  const body = useFocusOnChange(current)
  const advanceLabel = isLast ? 'Send answers' : 'Next question'
  return (
    <div>
      <div className={styles.caller}>
        <span className={styles.agent}>{agent.name}</span>
        <span data-tone="warning" className={styles.waits}>
          Needs your input
        </span>
      </div>
      <section aria-label="Questions" className={styles.card} onKeyDown={advanceByKey}>
        <header className={styles.header}>
          <h3 title={question.title} className={styles.question}>
            {question.question}
            {question.optional && <span className={styles.optional}> (optional)</span>}
          </h3>
          {questions.length > 1 && (
            <Steps
              current={current}
              count={questions.length}
              onShow={index => setProgress({ at: index, drafts })}
            />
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
          <AnswerField question={question} draft={draft} onEdit={edit} />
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
            onClick={() => advance(withChange({ skipped: true }))}
          >
            Skip
          </Button>
          <Button
            size="sm"
            variant="primary"
            icon={ArrowRight}
            loading={sending}
            disabled={!answered(question, draft)}
            aria-label={advanceLabel}
            title={`${advanceLabel} (${OS.shortcut('⌘↩')})`}
            onClick={() => advance()}
          />
        </footer>
      </section>
    </div>
  )
}

/**
 * Moves the focus to the answer whenever another question is shown. The first question only takes it when nothing else
 * has it, since the card appears by itself.
 */
function useFocusOnChange(current: number) {
  const body = useRef<HTMLDivElement>(null)
  // Null until the effect has run once, which is how the first question is told from later ones.
  const lastShown = useRef<number>(null)
  // On the first run, the focus moves only if it rests on the body, which means that no element
  // has it. Going from question 0 to 1 moves it in any case, even away from the button that was
  // just clicked. A repeated run for the same question leaves it alone.
  useEffect(() => {
    const mayTakeFocus =
      lastShown.current === null ? document.activeElement === document.body : lastShown.current !== current
    // `data-first` marks the text area, the first option or the first row of a ranking, so a new
    // kind of answer needs the mark, too. If nothing carries it, the focus stays where it is.
    if (mayTakeFocus) body.current!.querySelector<HTMLElement>('[data-first]')?.focus({ preventScroll: true })
    lastShown.current = current
  }, [current])
  return body
}

interface StepsProps {
  /** The index of the question on the card. */
  current: number
  count: number
  /**
   * Gets an index from 0 to `count - 1`, as the buttons are disabled at both ends.
   */
  onShow: (index: number) => void
}

/**
 * Moves between questions without asking for an answer, and leaves the drafts as they are. Indexes
 * start at 0 but are shown from 1: `current` 1 with `count` 3 reads “2 of 3”.
 */
const Steps = ({ current, count, onShow }: StepsProps) => (
  <div className={styles.steps}>
    <Button
      size="sm"
      variant="ghost"
      icon={ChevronLeft}
      aria-label="Previous question"
      disabled={current === 0}
      onClick={() => onShow(current - 1)}
    />
    <span>
      {current + 1} of {count}
    </span>
    <Button
      size="sm"
      variant="ghost"
      icon={ChevronRight}
      aria-label="Next question"
      disabled={current === count - 1}
      onClick={() => onShow(current + 1)}
    />
  </div>
)

interface AnswerFieldProps {
  question: Question
  draft: QuestionDraft
  /**
   * Takes only the fields that change. The card merges them into the current draft.
   */
  onEdit: (change: Partial<QuestionDraft>) => void
}

function AnswerField({ question, draft, onEdit }: AnswerFieldProps) {
  switch (question.kind) {
    case 'text':
      return (
        <Textarea
          data-first
          rows={3}
          aria-label={question.question}
          placeholder="Your answer…"
          className={styles.answer}
          value={draft.text}
          onChange={event => onEdit({ text: event.target.value })}
        />
      )
    case 'rank':
      return (
        <RankList
          q={question}
          order={draft.order}
          onMove={(from, to) => onEdit({ order: moveItem(draft.order, from, to) })}
        />
      )
    // "single" and "multiple" share one component, which differs in the type of its inputs and in
    // what a click picks.
    default:
      return <Options question={question} draft={draft} onEdit={onEdit} />
  }
}

/** Options to pick one or several of, and a field for an answer that isn’t among them. */
function Options({ question, draft, onEdit }: AnswerFieldProps) {
  // Radio buttons with the same name exclude each other, so the name has to differ from that of
  // any other group on the page.
  const name = useId()
  const isSingle = question.kind === 'single'
  const options = useRef<HTMLFieldSetElement>(null)
  // Key 2 arrives as index 1 and finds the second radio button or checkbox. The field for the
  // user's own answer isn't matched by the selector, so no number leads to it. An index beyond the
  // last option finds nothing and is ignored.
  useNumberKeys(index => {
    const option = options.current!.querySelectorAll<HTMLElement>(
      'input:is([type="radio"], [type="checkbox"])',
    )[index]
    // A click from code doesn't move the focus, hence both calls. The click then takes the same
    // way through `onChange` as one with the mouse.
    option?.focus()
    option?.click()
  })
  return (
    <fieldset ref={options} aria-label={question.question}>
      {question.options.map((option, index) => {
        // Picks are kept as indexes, so two options with the same text are still told apart.
        const isPicked = draft.picked.includes(index)
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: options may be alike
          <label key={index} className={cx(styles.row, isPicked && styles.picked)}>
            <input
              type={isSingle ? 'radio' : 'checkbox'}
              name={name}
              checked={isPicked}
              data-first={index === 0 || undefined}
              className={styles.unseen}
              onChange={() => onEdit({ picked: picksAfter(question, draft, index) })}
            />
            <Chip on={isPicked}>
              {isPicked && !isSingle ? <Icon icon={Check} size={12} strokeWidth={3} /> : index + 1}
            </Chip>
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
              onEdit({ other: value, picked: picksWithOwnAnswer(question, draft, value) })
            }
          />
        </label>
      )}
    </fieldset>
  )
}
