/*
 * Defines a table, kept on this device alone, that caches the manifest text of package versions.
 * The zod schema is the one source for both the stored row's shape and the inferred type, so a
 * field changed there changes both. With packageVersionId as primary key, a version has at most
 * one row.
 */
import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { defineSystemTable } from '../system-table';

/**
 * The schema takes any number as the format, so a row in another format still parses; whoever
 * reads one has to compare it with this constant.
 */
export const PACKAGE_VERSION_MANIFEST_FORMAT = 1;

export const packageVersionManifestSchema = z.object({
  packageVersionId: zodPeerId.describe('The package version the manifest belongs to'),
  packageId: zodPeerId.describe("The version's package"),
  packageBundleFileHash: z
    .string()
    .describe(
      "The version's packageBundleFileHash when the bundle was read; a different one means the row is stale",
    ),
  format: z.number().describe('Row format; see PACKAGE_VERSION_MANIFEST_FORMAT'),
  manifest: z
    .string()
    .describe("The bundle's manifest as JSON, exactly as the bundle has it (not yet validated)"),
  hasProviderSource: z
    .boolean()
    .describe('Whether the bundle carries provider code to run in a worker'),
});
export type PackageVersionManifest = z.infer<typeof packageVersionManifestSchema>;

export const PackageVersionManifests = defineSystemTable({
  name: 'PackageVersionManifests',
  description:
    "Each package version's manifest, read from its bundle the first time this device loads it, so later starts register the package without reading the bundle",
  schema: packageVersionManifestSchema,
  primaryKeyName: 'packageVersionId',
  localOnly: true,
});
