/** The branch that a project works towards: typed, or picked from the repository's own. */
import { Check, ChevronDown, GitBranch, LoaderCircle } from 'lucide-react'
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { counted } from '../../ui/format'
import { cx, Field, Icon, Input } from '../../ui/kit'
import { placeList } from './branch-list'
import styles from './import.module.css'
import { MAX_ROWS } from './repository-picker'

interface BranchPickerProps {
  value: string
  onChange: (branch: string) => void
  /** Null while they aren't known; then any name will do. */
  branches: readonly string[] | null
  defaultBranch: string | null
  loading: boolean
  /** Why they couldn't be listed. */
  error: string | null
  /** "owner/name"; null for one that is given by its address. */
  repository: string | null
  invalid: boolean
  disabled: boolean
}

export function BranchPicker(props: BranchPickerProps) {
  const { value, onChange, branches, defaultBranch, loading, error, repository, invalid, disabled } = props
  const id = useId()
  const field = useRef<HTMLDivElement>(null)
  const [asked, setAsked] = useState(false)
  const [filtering, setFiltering] = useState(false)
  const [active, setActive] = useState(0)
  const open = asked && branches !== null && !disabled
  const options = filtering
    ? (branches ?? []).filter(branch => branch.toLowerCase().includes(value.trim().toLowerCase()))
    : (branches ?? [])
  const shown = options.slice(0, MAX_ROWS)

  function showAll() {
    const current = (branches ?? []).slice(0, MAX_ROWS).indexOf(value)
    setFiltering(false)
    setActive(Math.max(0, current))
    setAsked(true)
  }
  function pick(branch: string) {
    onChange(branch)
    setAsked(false)
    setFiltering(false)
  }
  function press(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      if (open) setActive(Math.min(shown.length - 1, Math.max(0, active + step)))
      else showAll()
    } else if (!open) {
      return
    } else if (event.key === 'Escape') {
      setAsked(false)
    } else if (event.key === 'Enter') {
      const branch = shown[active]
      if (branch) pick(branch)
    } else {
      return
    }
    // The key is used up: the dialog stays open, and the cursor where it is.
    event.preventDefault()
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
          aria-expanded={open}
          aria-controls={open ? id : undefined}
          aria-activedescendant={open && shown[active] ? `${id}-${active}` : undefined}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder="main"
          value={value}
          disabled={disabled}
          onFocus={showAll}
          onBlur={() => setAsked(false)}
          onKeyDown={press}
          onChange={event => {
            onChange(event.target.value)
            setFiltering(true)
            setActive(0)
            setAsked(true)
          }}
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
                  if (open) {
                    setAsked(false)
                  } else {
                    field.current?.querySelector('input')?.focus()
                    showAll()
                  }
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
      {open && (
        <BranchList
          id={id}
          anchor={field}
          shown={shown}
          total={options.length}
          value={value}
          active={active}
          defaultBranch={defaultBranch}
          onActive={setActive}
          onPick={pick}
        />
      )}
    </Field>
  )
}

interface BranchListProps {
  id: string
  anchor: RefObject<HTMLElement | null>
  shown: readonly string[]
  total: number
  value: string
  active: number
  defaultBranch: string | null
  onActive: (index: number) => void
  onPick: (branch: string) => void
}

function BranchList({
  id,
  anchor,
  shown,
  total,
  value,
  active,
  defaultBranch,
  onActive,
  onPick,
}: BranchListProps) {
  const list = useRef<HTMLDivElement>(null)
  const style = usePlacement(anchor)
  useEffect(() => {
    list.current?.querySelector(`[data-index="${active}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [active])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the focus where it is
    <div
      ref={list}
      className={cx('fixed', styles.branches)}
      style={style}
      onMouseDown={event => event.preventDefault()}
    >
      <div id={id} role="listbox" aria-label="Branches">
        {shown.map((branch, index) => (
          // biome-ignore lint/a11y: the field has the focus and takes the keys
          <div
            key={branch}
            id={`${id}-${index}`}
            role="option"
            aria-selected={branch === value}
            data-index={index}
            className={cx(styles.branch, index === active && styles.active)}
            onMouseMove={() => onActive(index)}
            onClick={() => onPick(branch)}
          >
            <Icon icon={Check} size={13} className={branch === value ? styles.chosen : styles.unchosen} />
            <span className={styles.branchName}>{branch}</span>
            {branch === defaultBranch && <span className={styles.tag}>default</span>}
          </div>
        ))}
      </div>
      {shown.length === 0 && <p className={styles.rest}>No branch matches “{value.trim()}”.</p>}
      {total > shown.length && (
        <p className={styles.rest}>
          Showing {shown.length} of {total} — type to narrow.
        </p>
      )}
    </div>
  )
}

/** Follows the field wherever the dialog or the window moves it. */
function usePlacement(anchor: RefObject<HTMLElement | null>) {
  const [placement, setPlacement] = useState<ReturnType<typeof placeList>>()
  useLayoutEffect(() => {
    const place = () =>
      anchor.current && setPlacement(placeList(anchor.current.getBoundingClientRect(), window.innerHeight))
    place()
    window.addEventListener('resize', place)
    window.addEventListener('scroll', place, true)
    return () => {
      window.removeEventListener('resize', place)
      window.removeEventListener('scroll', place, true)
    }
  }, [anchor])
  return placement
}
