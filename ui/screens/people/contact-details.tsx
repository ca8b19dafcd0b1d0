/*
 * Shows one contact for editing, with the trust level given to them, or hands over to the account
 * screen when the id is the user's own. A single read ends in a contact, a mark for the own id,
 * null for a missing row or an error text, and the page branches on which it got. The header, the
 * info tab and the save button all work on the same document, so an edit made in one place is the
 * edit that the others see.
 */
import { getUserContext } from '../../../sdk/context/current';
import type { DataContext } from '../../../sdk/context/data-context';
import { UserTrustLevels } from '../../../sdk/data/users/trust-levels';
import { type User, Users } from '../../../sdk/data/users/users';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { errorMessage } from '../../../sdk/util/errors';
import { usePromise } from '../../base/hooks/use-promise';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { Input } from '../../components/input';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SaveButton } from '../../components/save-button';
import { Tabs } from '../../components/tabs';
import { TextField } from '../../components/text-field';
import { TrustLevelDropdown } from '../../components/trust-level';
import { AccountScreen } from '../account/account-screen';
import { openDoc } from '../records/open-doc';

/**
 * The document travels with the data context it was read from, because the trust level is kept
 * under that context and not in the document.
 */
interface Contact {
  doc: EditableDoc<User>;
  personal: DataContext;
}

/** One contact's profile and trust level. The row is read once, so typed edits are never replaced. */
export function ContactDetails({ userId }: { userId: string }) {
  // The key mounts a new page for another user id. Without it the page would keep the contact it
  // read first.
  return <ContactPage key={userId} userId={userId} />;
}

function ContactPage({ userId }: { userId: string }) {
  // A failed read becomes its message, so a string here means an error, while undefined means that
  // the read is still going on.
  const contact = usePromise(() => readContact(userId).catch(errorMessage));
  if (contact === undefined) return <LoadingIndicator />;
  if (contact === null) return <p className="text-body-secondary">Contact not found</p>;
  // Must come before the "in" test below, which throws on a string, just as the null case must.
  if (typeof contact === 'string') return <ErrorAlert text={contact} />;
  if ('isSelf' in contact) return <AccountScreen />;
  const { doc } = contact;
  return (
    <>
      <div className="d-flex align-items-center gap-2 mb-3">
        <Icon name="bi-person-fill" className="fs-3" />
        <Input
          className="form-control form-control-lg border-0 bg-transparent px-1"
          aria-label="Contact"
          value={doc.qs.name}
        />
        <SaveButton doc={doc} onDelete={() => deleteContact(contact)} />
      </div>
      <Tabs
        contentClassName="mt-3"
        tabs={[{ name: 'Info', content: <ContactInfoTab {...contact} /> }]}
      />
    </>
  );
}

/** The stored profile to edit. The user's own is left to the account screen, since it is only ever saved signed. */
async function readContact(userId: string): Promise<Contact | { isSelf: true } | null> {
  const { userId: ownId, userDataContext: personal } = await getUserContext();
  // Decided before any row is opened, so the user's own profile never gets an editable document
  // here.
  if (userId === ownId) return { isSelf: true };
  const doc = await openDoc(Users(personal), userId);
  // Null stands for a missing row, since the page would take undefined for a read that has not
  // finished.
  return doc ? { doc, personal } : null;
}

/** Deletes the trust first: left behind, it would pass to whoever shows up next under this user id. */
async function deleteContact({ doc, personal }: Contact): Promise<void> {
  // Awaited, so if this fails the contact stays and the deletion can be tried again.
  await UserTrustLevels(personal).delete(doc.userId);
  await doc.delete();
}

/**
 * The name field is bound to the same observable as the heading's input. The user id is plain
 * text, as both the row and the trust level are found by it.
 */
function ContactInfoTab({ doc, personal }: Contact) {
  return (
    <>
      <TextField label="Name" {...hinted('Contact name')} value={doc.qs.name} />
      <div className="mb-3">
        <div className="small fw-semibold mb-1">User ID</div>
        <code className="text-body user-select-all">{doc.userId}</code>
      </div>
      <div className="mb-3">
        <div className="small fw-semibold mb-1">Trust Level</div>
        <TrustLevelDropdown userId={doc.userId} dataContext={personal} />
        <div className="form-text">Self grants this user full remote contract access.</div>
        <div className="form-text">
          They can then see your window and do all that you can in Orvel, on all your computers,
          also once they have left your groups.
        </div>
      </div>
      <TextField
        label="Public Key:"
        {...hinted('Public key')}
        className="form-control font-monospace"
        value={doc.qs.publicKey}
      />
      <TextField
        label="Public Box Key:"
        {...hinted('Public box key')}
        className="form-control font-monospace"
        value={doc.qs.publicBoxKey}
      />
    </>
  );
}

/**
 * Gives the hint as a title too, since a placeholder disappears once the field has a value.
 */
function hinted(hint: string) {
  return { placeholder: hint, title: hint };
}
