/** Suggests members while the user types an "@" and a name. */
import { type KeyboardEvent, useId, useState } from 'react'
import type { TeamMember } from '../../../../main/team/records'
import { roleLabel } from '../../../ui/format'
import { mentionQuery, TeamAvatar } from '../../common'
import styles from './composer.module.css'

const MOST_SUGGESTIONS = 6
/**
 * Other keys give undefined. Neither step is 0, so `handleKey` can test for an arrow key by
 * truthiness.
 */
const STEP: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

interface SuggestionOptions {
  /** In the order in which they are suggested. */
  members: readonly TeamMember[]
  text: string
  caret: number
  disabled: boolean
  onChoose: (member: TeamMember) => void
}

type Suggestions = ReturnType<typeof useSuggestions>

/**
 * Works out the suggestions anew at each render from the text and the caret. Only the hiding and
 * the mark are state, so the list can't lag behind the field.
 */
export function useSuggestions({ members, text, caret, disabled, onChoose }: SuggestionOptions) {
  const id = useId()
  /** Until the user types again. */
  const [isHidden, setIsHidden] = useState(false)
  // The index is kept with the query it was set for, so it needs no effect to reset it.
  const [marked, setMarked] = useState({ query: '', index: 0 })

  // Null means that nobody is being mentioned. An empty query isn't null: it matches everybody, so
  // the first six members are offered.
  const query = isHidden || disabled ? null : mentionQuery(text, caret)
  const suggestedMembers = query === null ? [] : membersCalled(query, members)
  // The mark goes back to the first suggestion when the user types another name.
  const markedIndex = marked.query === query ? marked.index : 0
  // Undefined when nobody is suggested. `handleKey` then leaves the key to the field.
  const markedMember = suggestedMembers[markedIndex]

  /** Answers whether the key was meant for the suggestions. */
  function handleKey({ key }: KeyboardEvent): boolean {
    if (!markedMember) return false
    const step = STEP[key]
    if (step) {
      const count = suggestedMembers.length
      // `count` is added because `%` keeps the minus sign. With 3 suggestions, ArrowUp from 0
      // gives (0 - 1 + 3) % 3 = 2, and ArrowDown from 2 gives (2 + 1 + 3) % 3 = 0. `query` can't
      // be null here, as there is a marked member.
      setMarked({ query: query!, index: (markedIndex + step + count) % count })
      return true
    }
    if (key === 'Enter' || key === 'Tab') {
      onChoose(markedMember)
      return true
    }
    if (key === 'Escape') {
      // The query becomes null with the next render, so an Enter after Escape no longer chooses a
      // member. It lasts until `show` is called.
      setIsHidden(true)
      return true
    }
    return false
  }

  return {
    listId: `${id}-list`,
    // The list gives its options these same ids, so the field can name the marked one while it
    // keeps the focus.
    optionId: (member: TeamMember) => `${id}-${member.id}`,
    members: suggestedMembers,
    markedMember,
    choose: onChoose,
    handleKey,
    show: () => setIsHidden(false),
  }
}

/**
 * Finds the text anywhere in the name, in upper or lower case, and keeps the order of `members`.
 * The cut comes after the filter, so a match far down the list still counts.
 */
function membersCalled(query: string, members: readonly TeamMember[]): TeamMember[] {
  const searchText = query.toLowerCase()
  return members
    .filter(({ displayName }) => displayName.toLowerCase().includes(searchText))
    .slice(0, MOST_SUGGESTIONS)
}

export function SuggestionList({ suggestions }: { suggestions: Suggestions }) {
  const { listId, optionId, members, markedMember, choose } = suggestions
  if (members.length === 0) return null
  return (
    <div role="listbox" id={listId} aria-label="Mention someone" className={styles.suggestions}>
      {members.map(member => (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the field keeps the focus and has the keys
        <div
          key={member.id}
          id={optionId(member)}
          role="option"
          aria-selected={member === markedMember}
          className={styles.suggestion}
          onMouseDown={event => event.preventDefault()}
          onClick={() => choose(member)}
        >
          <TeamAvatar name={member.displayName} size="sm" aria-hidden />
          <span className={styles.cut}>{member.displayName}</span>
          <span className={styles.role}>{roleLabel(member)}</span>
        </div>
      ))}
    </div>
  )
}
