import type { Store } from './store.ts'

const TABLES = `
CREATE TABLE IF NOT EXISTS projects (
  id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS assets (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), path TEXT NOT NULL, name TEXT NOT NULL,
  size INTEGER NOT NULL, mtime REAL NOT NULL, kind TEXT NOT NULL, created_at TEXT NOT NULL, UNIQUE(project_id, path));
CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), type TEXT NOT NULL, status TEXT NOT NULL,
  config TEXT NOT NULL, created_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS media_metadata (
  asset_id TEXT PRIMARY KEY REFERENCES assets(id) ON DELETE CASCADE, size INTEGER, mtime REAL, metadata TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS asset_labels (
  asset_id TEXT PRIMARY KEY REFERENCES assets(id) ON DELETE CASCADE, category TEXT NOT NULL, tags TEXT NOT NULL,
  description TEXT NOT NULL, analysis TEXT);
CREATE TABLE IF NOT EXISTS templates (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), name TEXT NOT NULL, config TEXT NOT NULL,
  updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS batches (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), name TEXT NOT NULL, config TEXT NOT NULL,
  created_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS personas (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), name TEXT NOT NULL, config TEXT NOT NULL,
  updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS sounds (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id), name TEXT NOT NULL, path TEXT NOT NULL,
  text TEXT NOT NULL, voice TEXT NOT NULL, duration REAL NOT NULL, created_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS capability_calls (
  id TEXT PRIMARY KEY, project_id TEXT, capability TEXT NOT NULL, provider TEXT NOT NULL, status TEXT NOT NULL,
  usage TEXT, error TEXT, created_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS persona_archive (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL, name TEXT NOT NULL, config TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS creation_plans (
  project_id TEXT PRIMARY KEY REFERENCES projects(id), config TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS creation_task_edits (
  task_id TEXT PRIMARY KEY REFERENCES tasks(id) ON DELETE CASCADE, owner TEXT NOT NULL, revision TEXT NOT NULL,
  config TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS analysis_jobs (
  asset_id TEXT PRIMARY KEY REFERENCES assets(id) ON DELETE CASCADE, status TEXT NOT NULL, error TEXT,
  updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS splice_drafts (
  project_id TEXT PRIMARY KEY REFERENCES projects(id), config TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS project_persona_selection (
  project_id TEXT PRIMARY KEY REFERENCES projects(id) ON DELETE CASCADE, persona_id TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS project_owners (
  project_id TEXT PRIMARY KEY REFERENCES projects(id) ON DELETE CASCADE, owner TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS library_trash (
  kind TEXT NOT NULL, item_id TEXT NOT NULL, project_id TEXT NOT NULL, removed_at TEXT NOT NULL,
  PRIMARY KEY(kind, item_id));
CREATE TABLE IF NOT EXISTS library_purged (
  kind TEXT NOT NULL, item_id TEXT NOT NULL, project_id TEXT NOT NULL, deleted_at TEXT NOT NULL,
  PRIMARY KEY(kind, item_id));
CREATE TABLE IF NOT EXISTS library_trash_references (
  kind TEXT NOT NULL, item_id TEXT NOT NULL, reference_table TEXT NOT NULL, reference_id TEXT NOT NULL,
  snapshot TEXT NOT NULL, PRIMARY KEY(kind, item_id, reference_table, reference_id));
CREATE TABLE IF NOT EXISTS library_trash_files (
  kind TEXT NOT NULL, item_id TEXT NOT NULL, stamp TEXT NOT NULL, PRIMARY KEY(kind, item_id));
CREATE TABLE IF NOT EXISTS workspace_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
`

/** What earlier versions did not have, in the order in which it came. */
const ADDED: [table: string, column: string, type: string][] = [
  ['tasks', 'progress', 'REAL DEFAULT 0'],
  ['tasks', 'phase', 'TEXT'],
  ['tasks', 'error', 'TEXT'],
  ['tasks', 'output_path', 'TEXT'],
  ['tasks', 'started_at', 'TEXT'],
  ['tasks', 'finished_at', 'TEXT'],
  ['tasks', 'batch_id', 'TEXT'],
  ['tasks', 'combination', 'TEXT'],
  ['asset_labels', 'manual', 'INTEGER NOT NULL DEFAULT 0'],
]

/** Brings a file of any earlier version up to date. */
export function upgrade({ db }: Store): void {
  db.exec(TABLES)
  for (const [table, column, type] of ADDED) {
    const there = db.prepare(`SELECT 1 FROM pragma_table_info('${table}') WHERE name = ?`).get(column)
    if (!there) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`)
  }
  // A project once had one persona; now the newest one is selected, and those put away are back.
  db.exec(`
    DROP INDEX IF EXISTS one_project_persona;
    INSERT OR IGNORE INTO project_persona_selection
      SELECT project_id, id FROM personas AS one WHERE NOT EXISTS (
        SELECT 1 FROM personas AS other WHERE other.project_id = one.project_id
          AND (other.updated_at, other.id) > (one.updated_at, one.id));
    INSERT OR IGNORE INTO personas SELECT * FROM persona_archive;
    PRAGMA user_version = 4;
  `)
}
