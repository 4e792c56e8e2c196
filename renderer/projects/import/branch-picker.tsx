/** The branch that a project works towards: typed, or picked from the repository's own. */
import { Check, ChevronDown, GitBranch, LoaderCircle } from 'lucide-react'
import { type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { counted } from '../../ui/format'
import { cx, Field, Icon, Input } from '../../ui/kit'
import { placeList } from './branch-list'
import { useBranchMenu } from './branch-menu'
import styles from './import.module.css'

interface BranchPickerProps {
  value: string
  onChange: (branch: string) => void
  /** Null while they aren't known. Then any name will do. */
  branches: readonly string[] | null
  defaultBranch: string | null
  loading: boolean
  /** Why the branches couldn't be listed. */
  error: string | null
  /** "owner/name". Null for a repository that is given by its address. */
  repository: string | null
  invalid: boolean
  disabled: boolean
}

export function BranchPicker(props: BranchPickerProps) {
  const { value, onChange, branches, defaultBranch, loading, error, repository, invalid, disabled } = props
  const id = useId()
  const field = useRef<HTMLDivElement>(null)
  const menu = useBranchMenu({ value, onChange, branches, disabled })
  const activeId = menu.rows[menu.activeIndex] === undefined ? undefined : `${id}-${menu.activeIndex}`

  function toggleMenu() {
    if (menu.isOpen) return menu.close()
    field.current?.querySelector('input')?.focus()
    menu.showAll()
  }

  return (
    <Field
      label="Branch"
      hint={loading ? 'Loading…' : branches && counted(branches.length, 'branch', 'branches')}
      error={invalid && `No branch “${value.trim()}” in ${repository}.`}
    >
      <div ref={field}>
        <Input
          mono
          icon={GitBranch}
          role="combobox"
          aria-expanded={menu.isOpen}
          aria-controls={menu.isOpen ? id : undefined}
          aria-activedescendant={menu.isOpen ? activeId : undefined}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder="main"
          value={value}
          disabled={disabled}
          onFocus={menu.showAll}
          onBlur={menu.close}
          onKeyDown={menu.onKeyDown}
          onChange={event => menu.type(event.target.value)}
          trailing={
            loading ? (
              <Icon icon={LoaderCircle} className={styles.spin} />
            ) : (
              <button
                type="button"
                tabIndex={-1}
                aria-label="Show branches"
                disabled={disabled || !branches}
                className={styles.chevron}
                onMouseDown={event => {
                  // The focus stays in the field.
                  event.preventDefault()
                  toggleMenu()
                }}
              >
                <Icon icon={ChevronDown} />
              </button>
            )
          }
        />
      </div>
      {error && !invalid && !branches && (
        <p className={styles.hint}>Couldn’t list the branches ({error}). Type the name.</p>
      )}
      {menu.isOpen && (
        <BranchList id={id} anchor={field} menu={menu} value={value} defaultBranch={defaultBranch} />
      )}
    </Field>
  )
}

interface BranchListProps {
  id: string
  /** The field that the list stands at. */
  anchor: RefObject<HTMLElement | null>
  menu: ReturnType<typeof useBranchMenu>
  value: string
  defaultBranch: string | null
}

function BranchList({ id, anchor, menu, value, defaultBranch }: BranchListProps) {
  const { rows, matchCount, activeIndex } = menu
  const list = useRef<HTMLDivElement>(null)
  const style = usePlacement(anchor)
  useEffect(() => {
    list.current?.querySelector(`[data-index="${activeIndex}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [activeIndex])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the focus where it is
    <div
      ref={list}
      className={cx('fixed', styles.branches)}
      style={style}
      onMouseDown={event => event.preventDefault()}
    >
      <div id={id} role="listbox" aria-label="Branches">
        {rows.map((branch, index) => (
          // biome-ignore lint/a11y: the field has the focus and takes the keys
          <div
            key={branch}
            id={`${id}-${index}`}
            role="option"
            aria-selected={branch === value}
            data-index={index}
            className={cx(styles.branch, index === activeIndex && styles.active)}
            onMouseMove={() => menu.setActiveIndex(index)}
            onClick={() => menu.pick(branch)}
          >
            <Icon icon={Check} size={13} className={branch === value ? styles.chosen : styles.unchosen} />
            <span className={styles.branchName}>{branch}</span>
            {branch === defaultBranch && <span className={styles.tag}>default</span>}
          </div>
        ))}
      </div>
      {rows.length === 0 && <p className={styles.rest}>No branch matches “{value.trim()}”.</p>}
      {matchCount > rows.length && (
        <p className={styles.rest}>
          Showing {rows.length} of {matchCount} — type to narrow.
        </p>
      )}
    </div>
  )
}

/** Where the list stands. It follows its field wherever the dialog or the window moves that. */
function usePlacement(anchor: RefObject<HTMLElement | null>) {
  const [placement, setPlacement] = useState<ReturnType<typeof placeList>>()
  useLayoutEffect(() => {
    const place = () =>
      anchor.current && setPlacement(placeList(anchor.current.getBoundingClientRect(), window.innerHeight))
    place()

    // Scrolling doesn't bubble, so the window hears of a scrolled dialog only while the event is on its way down.
    window.addEventListener('resize', place)
    window.addEventListener('scroll', place, { capture: true })
    return () => {
      window.removeEventListener('resize', place)
      window.removeEventListener('scroll', place, { capture: true })
    }
  }, [anchor])
  return placement
}
