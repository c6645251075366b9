/*
 * Turns the catalogue into answers for the rest of the pack: which files a package brings, where
 * the installed models lie, and what work a card can do. The shipped JSON is read from disk; all
 * else is worked out from the catalogue passed in.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type BillingCapability, billingCapabilities, paidWork } from '../../../shared/account/billing.ts'
import type { HardwareReport } from '../../../shared/tasks/routing.ts'
import { shipped } from '../../base/resources.ts'
import type { BundlePackage, InstalledModels, PackCatalogue, PackFile, SlotKind } from '../types.ts'

// What a pack consists of, and where below its folder everything lies.

export const shippedCatalogue = (): PackCatalogue => JSON.parse(readFileSync(shipped('local-bundle.json'), 'utf8'))

/** The models and programs that a package brings, by their paths below the root. */
export function filesOf(catalogue: PackCatalogue, bundled: BundlePackage): PackFile[] {
  // Such a package is its own content, so its size and digest are the file's as well.
  if (bundled.type === 'file') return [{ path: bundled.target, size: bundled.size, sha256: bundled.sha256 }]
  const models = catalogue.resources
    .filter(({ id }) => bundled.holds.includes(id))
    .flatMap(({ folder, files }) => files.map(file => ({ ...file, path: `${folder}/${file.path}` })))
  return [...models, ...(bundled.programs ?? [])]
}

export const modelsOf = ({ resources }: PackCatalogue, root: string): InstalledModels =>
  Object.fromEntries(
    resources.map(({ kind, model, folder, files }) => {
      const place = join(root, folder)
      return [kind, { name: model, folder: place, files: files.map(({ path }) => join(place, path)) }]
    }),
  )

const workOf = (model: SlotKind) => billingCapabilities.filter(id => paidWork[id].model === model)

export function capabilitiesOf({ resources }: PackCatalogue, { maxVramMB }: HardwareReport): Set<BillingCapability> {
  // A resource without `minVramMB` fits every card. Where one asks for 6000, a card of 4000 loses
  // only that one's work.
  const fitting = resources.filter(({ minVramMB = 0 }) => minVramMB <= maxVramMB)
  // A resource's own `work` takes the place of what its kind would give.
  return new Set(fitting.flatMap(({ kind, work = workOf(kind) }) => work))
}
