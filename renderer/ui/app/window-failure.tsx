/** Catches what nothing else has: without it, an error would leave an empty window. */
import { Component, type ReactNode } from 'react'
import { UpdateNotice } from '../frame/notices/update-dialog'
import { Titlebar } from '../kit'
import { ScreenFailure } from './screen-failure'

/** What was thrown is in an object of its own, since code can throw anything, even null. */
export class WindowFailure extends Component<{ children: ReactNode }, { thrown: { error: unknown } | null }> {
  override state = { thrown: null as { error: unknown } | null }

  static getDerivedStateFromError(error: unknown) {
    return { thrown: { error } }
  }

  override render() {
    const { thrown } = this.state
    return thrown ? <WholeWindowFailure error={thrown.error} /> : this.props.children
  }
}

/** Takes the place of everything in the window, and keeps the way to another version open. */
export function WholeWindowFailure({ error }: { error: unknown }) {
  return (
    <>
      <Titlebar />
      <ScreenFailure error={error} />
      <UpdateNotice />
    </>
  )
}
