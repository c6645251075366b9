import type { LibraryResource, WorkbenchLibrary } from './model.ts'

// What the user has typed about a resource and not saved yet. It lies in the library, so that it outlives a reload.

export interface ResourceEdit {
  description: string
  /** All of them as one text. */
  tags: string
  name?: string
  /** The file is another one now: what is said here may no longer hold. */
  requiresReview?: boolean
  saveError?: string
}

type Library = Pick<WorkbenchLibrary, 'resourceDrafts'>

export const splitTags = (text: string): string[] =>
  text
    .split(/[,，]/)
    .map(tag => tag.trim())
    .filter(Boolean)

const saved = ({ description, tags }: LibraryResource): ResourceEdit => ({
  description: description ?? '',
  tags: tags.join('，'),
})

export const resourceEdit = (library: Library, resource: LibraryResource): ResourceEdit =>
  library.resourceDrafts?.[resource.id] ?? saved(resource)

export function updateResourceEdit(
  library: Library,
  resource: LibraryResource,
  field: 'description' | 'tags' | 'name',
  value: string,
): ResourceEdit {
  library.resourceDrafts ??= {}
  return (library.resourceDrafts[resource.id] = {
    ...resourceEdit(library, resource),
    saveError: undefined,
    [field]: value,
  })
}

export function resourceDirty(library: Library, resource: LibraryResource): boolean {
  const { name, description, tags } = resourceEdit(library, resource)
  const now = saved(resource)
  const isRenamed = name !== undefined && name !== (resource.appearanceName || resource.name || '')
  return isRenamed || description !== now.description || tags !== now.tags
}

export function saveResourceEdit(library: Library, resource: LibraryResource): LibraryResource {
  const { description, tags } = resourceEdit(library, resource)
  if (!description.trim()) throw new Error('请填写内容描述')
  delete library.resourceDrafts?.[resource.id]
  return Object.assign(resource, {
    description: description.trim(),
    tags: splitTags(tags),
    analysis: 'manual',
    descriptionSavedAt: Date.now(),
  })
}

/** A resource whose file was replaced by another loses what was said of it; that waits to be confirmed. */
export function setAsideForReview(library: Library, resource: LibraryResource) {
  const edit = library.resourceDrafts?.[resource.id]
  if (edit || resource.description) {
    library.resourceDrafts ??= {}
    library.resourceDrafts[resource.id] = { ...(edit ?? saved(resource)), requiresReview: true }
  }
  Object.assign(resource, { description: '', tags: [], analysis: 'pending' })
}
