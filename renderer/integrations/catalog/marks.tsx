/** The tools' marks that no published set holds, each a square drawing in the color of the text around it. */
import { Mail, SquareTerminal } from 'lucide-react'
import { type ReactNode, useId } from 'react'

export interface MarkProps {
  size?: number
  className?: string
}

interface DrawingProps extends MarkProps {
  /** What a screen reader says. Without a name it passes over the drawing. */
  name?: string
  viewBox?: string
  /** Drawn as lines, not as filled shapes. */
  stroked?: boolean
  children: ReactNode
}

/**
 * Gives a mark its size, its paint and its voice for screen readers. With a name it is an image
 * with a label; without one it is hidden from them, so a nameless drawing needs a text beside it.
 */
export function Drawing({
  name,
  size = 16,
  className,
  viewBox = '0 0 24 24',
  stroked,
  children,
}: DrawingProps) {
  // Paint is set once on the `svg` and inherited by the shapes. A shape that names its own `fill`
  // or `stroke`, as those in masks do, overrides it. The stroke width counts in units of the
  // `viewBox`, so it scales with the size.
  const paint = stroked
    ? ({
        fill: 'none',
        stroke: 'currentColor',
        strokeWidth: 2,
        strokeLinecap: 'round',
        strokeLinejoin: 'round',
      } as const)
    : { fill: 'currentColor' }
  return (
    <svg
      role={name ? 'img' : undefined}
      aria-label={name}
      aria-hidden={!name}
      width={size}
      height={size}
      viewBox={viewBox}
      className={className}
      {...paint}
    >
      {children}
    </svg>
  )
}

/**
 * The letter is part of the tile's path; `evenodd` turns it into a hole through which the
 * background shows.
 */
export function TeamsMark(props: MarkProps) {
  return (
    <Drawing name="Microsoft Teams" {...props}>
      <path
        fillRule="evenodd"
        d="M2.5 8h9A1.5 1.5 0 0 1 13 9.5v9a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 1 18.5v-9A1.5 1.5 0 0 1 2.5 8zM4 11v1.7h2.1V17h1.8v-4.3H10V11z"
      />
      <circle cx="13" cy="4.2" r="2.9" />
      <circle cx="19.5" cy="6" r="2.1" />
      <path d="M14.8 9.5h7a1.2 1.2 0 0 1 1.2 1.2V15a4.2 4.2 0 0 1-8.2 1.3z" />
    </Drawing>
  )
}

export function SharePointMark(props: MarkProps) {
  // Masks are found by id across the whole page, so two of these marks with equal ids would both
  // use the first one's masks. `useId` tells them apart; characters such as colons are dropped to
  // keep the `url(#…)` reference simple: `:r1:` gives `sharepointr1`.
  const stem = `sharepoint${useId().replace(/[^\w-]/g, '')}`
  // In a mask, white keeps and black cuts away. The first cuts a square of 12 out of the circles,
  // one unit larger on each side than the tile of 10, which leaves a gap around it. The second
  // cuts the letter out of the tile.
  return (
    <Drawing name="Microsoft SharePoint" {...props}>
      <mask id={`${stem}-circles`}>
        <path fill="white" d="M0 0h24v24H0z" />
        <rect x="0" y="6" width="12" height="12" rx="2" fill="black" />
      </mask>
      <mask id={`${stem}-tile`}>
        <path fill="white" d="M0 0h24v24H0z" />
        <path
          d="M8 9.9C7.6 9.3 6.9 9 6 9c-1.2 0-2.1.6-2.1 1.5C3.9 12.6 8 11.3 8 13.5c0 .9-.9 1.5-2.1 1.5-.9 0-1.6-.3-2.1-.9"
          fill="none"
          stroke="black"
          strokeWidth="1.5"
          strokeLinecap="round"
        />
      </mask>
      <g mask={`url(#${stem}-circles)`}>
        <circle cx="11.5" cy="7" r="6.5" />
        <circle cx="18" cy="13" r="5.5" />
        <circle cx="12.5" cy="19" r="4.5" />
      </g>
      <rect x="1" y="7" width="10" height="10" rx="1.3" mask={`url(#${stem}-tile)`} />
    </Drawing>
  )
}

/**
 * The path spans 0 to 18, and the `viewBox` adds a margin of 2 on every side. `evenodd` leaves the
 * inner triangle open.
 */
export function ArtCraftMark(props: MarkProps) {
  return (
    <Drawing name="FigCraft" viewBox="-2 -2 22 22" {...props}>
      <path fillRule="evenodd" d="M9 0l9 18h-6.5L9 12.6 6.5 18H0zM9 5.6l-2.6 5.2h5.2z" />
    </Drawing>
  )
}

export function DoopMark(props: MarkProps) {
  return (
    <Drawing name="Doop" {...props}>
      <path d="M10.5 3a9 9 0 0 1 0 18z" />
      <circle cx="5.5" cy="18.5" r="2.5" />
    </Drawing>
  )
}

/**
 * Made of open lines, so it needs `stroked`: filled, each line would be closed into a blob.
 */
export function AwsMark(props: MarkProps) {
  return (
    <Drawing name="AWS" stroked {...props}>
      <path d="M17 18.5a15.2 15.2 0 0 1-7.4 1.4A14.6 14.6 0 0 1 3 17M19.5 21c.9-1.4 1.5-3.3 1.5-5-1.2-.8-2.6-.9-4-1M3 11V6.5a1.5 1.5 0 0 1 3 0V11M3 9h3M9 5l1.2 6L12 7l1.8 4L15 5M18 10.25c0 .4.3.75.75.75H20a1 1 0 0 0 1-1V9a1 1 0 0 0-1-1h-1a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1h1.25c.4 0 .75.3.75.75" />
    </Drawing>
  )
}

/**
 * Drawn on a grid of 128. With the default `viewBox` of 24 most of it would lie outside the
 * picture.
 */
export function AzureDevOpsMark(props: MarkProps) {
  return (
    <Drawing name="Azure DevOps" viewBox="0 0 128 128" {...props}>
      <path d="M120.9 28.4v69.3L92.4 121l-44-16.1v16L23.4 88.3l72.7 5.6V31.6ZM96.6 31.9 55.8 7.1v16.3l-37.5 11L7.1 48.9v32.7l16.1 7.1v-42Z" />
    </Drawing>
  )
}

export function SlackMark(props: MarkProps) {
  return (
    <Drawing name="Slack" stroked {...props}>
      <path d="M12 12V6a2 2 0 0 1 4 0v6m0-2a2 2 0 1 1 2 2h-6M12 12h6a2 2 0 0 1 0 4h-6m2 0a2 2 0 1 1-2 2v-6M12 12v6a2 2 0 0 1-4 0v-6m0 2a2 2 0 1 1-2-2h6M12 12H6a2 2 0 0 1 0-4h6m-2 0a2 2 0 1 1 2-2v6" />
    </Drawing>
  )
}

/**
 * Comes from the icon library and not from `Drawing`, so role and label are set here. Without a
 * `size` the library's default applies, not the 16 of the other marks.
 */
export function SshMark({ size, className }: MarkProps) {
  return <SquareTerminal role="img" aria-label="SSH" strokeWidth={2} size={size} className={className} />
}

/**
 * Passes on `size` and `className` by hand, as `SshMark` does; a new field in `MarkProps` would
 * have to be added to both.
 */
export function EmailMark({ size, className }: MarkProps) {
  return <Mail role="img" aria-label="Email" strokeWidth={2} size={size} className={className} />
}
