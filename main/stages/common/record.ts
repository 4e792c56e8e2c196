// What every stage driver remembers of a project's stage while the application runs. All of it can be read again from
// the pipeline service and the repository.

/** A piece of work under way, as the screens show it. */
export interface Work {
  since: string
  /** One line: "Cloning acme/shop…" */
  activity: string
}
