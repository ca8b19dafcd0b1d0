/*
 * Checks, completes and signs a row before it is stored, so that it bears the signature of the
 * user it names as owner. On the host, `save` sends the row through `signRow`, which settles the
 * id with `resolveRowId`, brings the content into storage form, adds the stamp and calls the
 * signer; `saveSigned` then stores the result. Insert and update are the same save. The signer
 * sits in a shared slot, and saving on the host throws until `enableSignedTableSigning` has filled
 * it.
 */
import { canonicalJSONString } from '../../crypto/canonical-json';
import { addSignatureToObject, signedByKey } from '../../crypto/signatures';
import { isRemoteClient } from '../../events/rpc';
import { packageScopedTableId, SIGNED_TABLE_FIELD_NAMES } from '../../orm/schema/definition-rules';
import { hasOtherVersions } from '../../orm/sql/statements';
import { setSignedTableClass } from '../../orm/table/default-table-class';
import { Table } from '../../orm/table/table';
import type { Row, SaveOptions } from '../../orm/types';
import { ASKED, UNASKED } from '../../orm/unasked';
import { isid, newid } from '../../util/ids';
import { versionsSourceOf } from '../groups/versions-source';
import { writeNotAuthorized } from '../write-check';
import { rowSignerSlot } from './row-signer-slot';
import { signedPackageRowForStorage } from './signed-row-form';
import { isSignedRowId, type RowIdentity, signedRowId, signedRowIdFor } from './signed-row-id';
import { signedInUserId } from './signed-save';
import { signingStamp } from './signing-stamp';

/** Gives the row back with the signature of `userId`, its owner. */
export type SignedTableSigner = (row: Row, userId: string) => Row | Promise<Row>;

export interface ResolvedRowId {
  recordId: string;
  /** The random text from which the id is made, in a table without key fields. */
  seed?: string;
  /**
   * Absent when nothing is on record under this id yet, so that a save creates the row.
   */
  stored?: Row;
}

const signerSlot = rowSignerSlot<SignedTableSigner>(
  '@orvel-app/orvel-sdk/signed-table-signing',
  'Signed table signing is not enabled. Call SignedPackageTable.enableSignedTableSigning(fn) to enable it.',
);

/** A package's table in which each row is written, and signed, by the user it names as its owner. */
export class SignedPackageTable extends Table {
  get ownerField(): string {
    const { signedBy } = this.metaData;
    if (!signedBy) throw new Error(`Table ${this.tableName} isn't a signed table`);
    return signedBy;
  }

  get rowIdentity(): RowIdentity {
    const { name, signedKey } = this.metaData;
    return { name, signedBy: this.ownerField, signedKey };
  }

  override async save(row: Row, options?: SaveOptions): Promise<Row> {
    if (options?.weakInsert) {
      throw new Error(
        `Signed table ${this.tableName} can't take weakInsert: a row counts from when its owner signs it. Save a row only when there's something to save, and read a missing row as its defaults`,
      );
    }
    if (isRemoteClient()) return super.save(row, options);
    const signer = signerSlot.get();
    return this.saveSigned(await this.signRow(row, signer), options);
  }

  /** Signs a stored row with the owner's new key, and changes nothing else of it. */
  static async resign(table: SignedPackageTable, row: Row, secretKey: string): Promise<Row> {
    if (isRemoteClient()) throw new Error('Re-signing is host-only');
    const id = table.getRecordId(row);
    const stored = await table.get(id);
    if (!stored || stored.signature !== row.signature) {
      throw new Error(`Row ${id} of ${table.tableName} changed before it could be re-signed`);
    }
    if (contentText(stored) !== contentText(row)) {
      throw new Error(`Re-signing ${table.tableName} would change the row's content`);
    }
    // Signs the content that the last signature covered, not the form built in `signRow`, of which
    // only the new `signedAt` is taken. Otherwise fields that this release doesn't show could drop
    // out. `signRow` is still needed for its checks of owner and id.
    const content = await table.#asSigned(stored);
    const signer = ({ signedAt }: Row) => addSignatureToObject({ ...content, signedAt }, secretKey);
    const signed = await table.signRow(row, signer, UNASKED);
    return table.saveSigned(signed);
  }

  saveSigned(row: Row, options?: SaveOptions): Promise<Row> {
    const writtenAt = typeof row.signedAt === 'number' ? row.signedAt : undefined;
    // Calls the base save directly, since `this.save` would sign again. The values set here come
    // after the caller's options and win, so the time of writing is the signed one.
    return super.save(row, { ...options, restoreIfDeleted: true, saveAsSnapshot: true, writtenAt });
  }

  override insert(row: Row): Promise<Row> {
    return this.save(row, ASKED);
  }

  override update(row: Row): Promise<Row> {
    return this.save(row, ASKED);
  }

  /** A delete carries no signature, so nobody could tell the owner's from anyone else's. */
  override async delete(_idOrRow: string | Row): Promise<void> {
    throw new Error(
      `Rows in signed table ${this.tableName} aren't deleted; the owner marks them instead (a field such as deleted: true)`,
    );
  }

  async signRow(
    row: Row,
    signer: SignedTableSigner,
    { writtenAt }: SaveOptions = {},
  ): Promise<Row> {
    const { ownerField, metaData, tableName } = this;
    const me = await signedInUserId(this);
    if (row[ownerField] !== me) {
      const owner = row[ownerField] || 'nobody';
      const reason = `only the row's owner writes it, and "${ownerField}" names ${owner}, not ${me}`;
      throw writeNotAuthorized(tableName, reason);
    }
    const { recordId, seed, stored } = await this.resolveRowId(row, me);
    // The given row may name the right owner and yet carry the id of somebody else's row, so the
    // row on record is checked as well.
    if (stored && stored[ownerField] !== me) {
      throw writeNotAuthorized(tableName, 'the row on record belongs to another member');
    }

    const draft = {
      ...withoutHostColumns(row),
      [this.primaryKeyName]: recordId,
      signedIdSeed: seed,
    };
    const form = signedPackageRowForStorage(metaData, draft, this.schema, stored);
    // The form can hold key fields carried over from the stored row, so the key is checked only
    // now. If poll 'p' and weight 2 are on record and the caller changes poll to 'q', the fields
    // yield another id than `recordId`, and the save fails rather than leave a row under an id
    // that its key doesn't yield.
    if (signedRowIdFor(this.rowIdentity, form, form.signedIdSeed) !== recordId) {
      throw this.#keyChangeError(recordId, `has other key fields (${this.#keyFieldNames()})`);
    }
    // Later members win: fields of other releases come first, then the content, then the stamp,
    // and last the context and table. All must be in place before the signer runs, as a signature
    // covers only what it is given.
    const stamped = {
      ...(stored && (await this.#unshownPartOf(stored))),
      ...form,
      ...(await signingStamp(this, form, stored, writtenAt)),
      signedContextId: this.groupId ?? me,
      signedTableId: packageScopedTableId(metaData.packageId ?? '', metaData.name),
    };
    return signer(stamped, me);
  }

  /** The key whose signature the stored row bears. */
  async signingKeyOf(stored: Row): Promise<string | undefined> {
    return signedByKey(await this.#asSigned(stored));
  }

  /** The row as it was signed. If another release did that, the columns here show only a part, or add defaults. */
  async #asSigned(stored: Row): Promise<Row> {
    const versions = await versionsSourceOf<Row>(this)?.getVersions(this.getRecordId(stored));
    return versions?.find(({ signature }) => signature === stored.signature) ?? stored;
  }

  /** The fields that only other releases know. A signed row is replaced whole, and must not lose these. */
  async #unshownPartOf(stored: Row): Promise<Row> {
    const { fields } = this.metaData;
    if (!hasOtherVersions(this.metaData)) return {};
    const isShown = (name: string) => fields.some((field) => field.name === name);
    const members = Object.entries(await this.#asSigned(stored));
    return Object.fromEntries(members.filter(([name]) => !isShown(name)));
  }

  async resolveRowId(row: Row, owner: string): Promise<ResolvedRowId> {
    const { name, signedKey } = this.metaData;
    const givenId = this.getRecordId(row);
    const stored = givenId ? await this.get(givenId) : undefined;
    if (stored) {
      const { signedIdSeed } = stored;
      const seed = !signedKey && typeof signedIdSeed === 'string' ? signedIdSeed : undefined;
      return { recordId: givenId, seed, stored };
    }

    // An empty key list passes this test too, and gives one row for each owner. A given id that
    // doesn't have the form of a signed row's id is passed over, and the key alone decides.
    if (signedKey) {
      const recordId = signedRowIdFor(this.rowIdentity, row);
      if (isSignedRowId(givenId) && givenId !== recordId) {
        const fault = `isn't the row its owner and key fields (${this.#keyFieldNames()}) name`;
        throw this.#keyChangeError(givenId, fault);
      }
      return { recordId, stored: await this.get(recordId) };
    }

    // An id of this form is itself derived from a seed or key, and using it as a seed would put
    // the row under yet another id.
    if (isSignedRowId(givenId)) {
      throw new Error(
        `Row ${givenId} isn't a row of ${this.tableName} on this device (it may not have synced here yet, or be another signed table's id); a new row's id comes from Orvel, so leave it out or pass a new peer id`,
      );
    }
    // A caller's own new id becomes the seed, so saving with it twice reaches the same row.
    // Without a usable id the seed is random, and the row a new one.
    const seed = isid(givenId) ? givenId : newid();
    const recordId = signedRowId(name, owner, seed);
    return { recordId, seed, stored: await this.get(recordId) };
  }

  static enableSignedTableSigning(signer: SignedTableSigner): void {
    signerSlot.set(signer);
  }

  #keyFieldNames(): string {
    return this.metaData.signedKey?.join(', ') ?? '';
  }

  #keyChangeError(id: string, fault: string): Error {
    return new Error(
      `Row ${id} of ${this.tableName} ${fault}; a row's key can't change, so save a new row instead`,
    );
  }
}

setSignedTableClass(SignedPackageTable);

/**
 * Drops what a caller gives for the columns that signing fills itself: a row that was read and is
 * saved again still carries their old values.
 */
function withoutHostColumns(row: Row): Row {
  return Object.fromEntries(
    Object.entries(row).filter(([name]) => !SIGNED_TABLE_FIELD_NAMES.has(name)),
  );
}

/**
 * Leaves out the two fields that a new signature changes anyway. Canonical JSON makes the order of
 * members irrelevant, so equal content gives equal text.
 */
function contentText({ signature: _signature, signedAt: _signedAt, ...content }: Row): string {
  return canonicalJSONString(content);
}
