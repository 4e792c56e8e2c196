/** The entries of the conversation: messages, the agent’s questions, and what it has done in between. */
import { ArrowUpRight, CircleAlert, CornerDownRight, FileText, Info, Wrench } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Question } from '../../../../common/question-cards'
import type { AnswerItem, ConversationEntry } from '../../../../main/stages/definition/premise/records'
import { useAuthorName } from '../../../projects/pipeline/stages/members'
import { counted, relativeTime } from '../../../ui/format'
import { Button, Icon } from '../../../ui/kit'
import { Markdown } from '../../../ui/markdown'
import { useStageAgent } from '../../common'
import styles from './conversation.module.css'
import type { QuestionItem } from './items'

/**
 * Both kinds of click and text in an entry come from `entry` itself; `onSelectDoc` is needed only
 * by artifacts, which hand it their file name.
 */
interface EntryProps {
  entry: ConversationEntry
  /** Shows a document beside the conversation. */
  onSelectDoc: (fileName: string) => void
}

/**
 * Draws one entry by its kind. Both hooks stand before the switch, since React needs the same
 * hooks in the same order on each render; that is why the author’s name is looked up here although
 * only the artifact case uses it. A new kind of entry needs a case of its own, as no default
 * catches it.
 */
export function Entry({ entry, onSelectDoc }: EntryProps) {
  const agent = useStageAgent()
  const author = useAuthorName(entry.member)
  switch (entry.kind) {
    case 'user':
      return (
        <UserMessage by={entry.member} isRepositorys={entry.isRepositorys}>
          {entry.text}
        </UserMessage>
      )
    // `pairQuestions` normally merges answers into the questions they belong to. They remain an
    // entry of their own when no question was open, for instance after the user wrote something
    // else first. No list of questions shows them then, so each line repeats its question.
    case 'answers':
      return (
        <UserMessage by={entry.member}>
          {entry.items.map(({ id, question, answer }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: an agent may give two questions one id
            <p key={`${index} ${id}`}>
              <strong>{question}</strong> — {answer ?? 'skipped'}
            </p>
          ))}
        </UserMessage>
      )
    case 'assistant':
      return (
        <div>
          <div className={styles.agent}>{agent.name}</div>
          <Markdown variant="compact" source={entry.text} />
        </div>
      )
    case 'tool':
      return (
        <div title={entry.text} className={styles.tool}>
          <Icon icon={Wrench} size={12} />
          <span className={styles.cut}>{entry.text}</span>
        </div>
      )
    // The name stands in the middle of a phrase, so “You” turns to lower case: “SPEC.md v2 edited
    // by you”. Any `by` other than 'user' reads as “generated”.
    case 'artifact':
      return (
        <button type="button" className={styles.artifact} onClick={() => onSelectDoc(entry.fileName)}>
          <Icon icon={FileText} size={16} />
          <span className={styles.artifactWords}>
            <strong className={styles.cut}>
              {entry.fileName} v{entry.version}{' '}
              {entry.by === 'user' ? `edited by ${author === 'You' ? 'you' : author}` : 'generated'}
            </strong>
            <span className={styles.artifactFacts}>
              {counted(entry.words, 'word')} · {counted(entry.sections, 'section')} · {relativeTime(entry.at)}
            </span>
          </span>
          <Icon icon={ArrowUpRight} />
        </button>
      )
    case 'note': {
      const isError = entry.tone === 'error'
      return (
        <p data-tone={isError ? 'danger' : 'muted'} className={styles.note}>
          <Icon icon={isError ? CircleAlert : Info} size={12} />
          <span>{entry.text}</span>
        </p>
      )
    }
  }
}

interface UserMessageProps {
  by?: string
  isRepositorys?: boolean
  children: ReactNode
}

/**
 * The repository label wins over the author, whoever `by` names. The name is looked up in either
 * case, as a hook may not depend on a condition.
 */
function UserMessage({ by, isRepositorys, children }: UserMessageProps) {
  const author = useAuthorName(by)
  return (
    <div className={styles.own}>
      <div className={styles.you}>{isRepositorys ? 'From the repository' : author}</div>
      <div className={styles.bubble}>{children}</div>
    </div>
  )
}

interface QuestionsEntryProps {
  item: QuestionItem
  /** While the questions are being answered, this card takes the place of their list. */
  card: ReactNode
  /** Opens the card again. Null unless the user has closed it. */
  reopen: (() => void) | null
}

/**
 * Without a card, the agent’s name, prose and numbered list are drawn, with answers under the
 * questions once there are some. With a card, the list goes and only the prose stays above it; if
 * there is no prose either, the whole block is left out, so that no name stands over nothing.
 * `card` is tested for being truthy because the conversation passes `false` when there is none.
 */
export function QuestionsEntry({ item: { prose, questions, answers }, card, reopen }: QuestionsEntryProps) {
  const agent = useStageAgent()
  return (
    <>
      {(prose || !card) && (
        <div>
          <div className={styles.agent}>{agent.name}</div>
          {prose && <Markdown variant="compact" source={prose} />}
          {!card && (
            <ol className={styles.questions}>
              {questions.map((question, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a question is its place
                <li key={index}>
                  {index + 1}. {question.title && <strong>{question.title}: </strong>}
                  {question.question}
                  {answers && <Answer question={question} index={index} answers={answers} />}
                </li>
              ))}
            </ol>
          )}
          {reopen && (
            <Button variant="link" onClick={reopen}>
              Answer with the question card
            </Button>
          )}
        </div>
      )}
      {card}
    </>
  )
}

interface AnswerProps {
  question: Question
  index: number
  answers: AnswerItem[]
}

function Answer({ question, index, answers }: AnswerProps) {
  // The id decides first, then the place in the list. If the second question has an id that no
  // answer carries, `answers[1]` is taken; if there are fewer answers than that, the empty object
  // leaves `answer` at its default of null, which shows as “Skipped”.
  const { answer = null } = answers.find(({ id }) => id === question.id) ?? answers[index] ?? {}
  return (
    <div className={styles.answer}>
      <Icon icon={CornerDownRight} size={12} />
      {answer === null ? <em>Skipped</em> : <span>{answer}</span>}
    </div>
  )
}
