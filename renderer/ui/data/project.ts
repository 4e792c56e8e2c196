/** Loads a project, and what it has produced. All screens that ask for the same share what is remembered of the last answer. */
import type { Artifact, Project } from '../../../main/session/records'
import { type LoadOptions, useApi } from './requests'

type Id = string | null | undefined

export const useProject = (id: Id, options?: LoadOptions<Project>) =>
  useApi('pipeline.getProject', id && (() => window.plovin!.pipeline.getProject(id)), [id], options)

export const useArtifacts = (id: Id, options?: LoadOptions<Artifact[]>) =>
  useApi('pipeline.getArtifacts', id && (() => window.plovin!.pipeline.getArtifacts(id)), [id], options)
