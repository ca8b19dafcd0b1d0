/*
 * Opens one value type as an editable document and offers its fields under two tabs. The fields
 * are bound to the observables in `doc.qs`, so the header, the tabs and the save button work on
 * the same document without passing values between them.
 */
import { useId } from 'react';
import { type PeerType, PeerTypes } from '../../../sdk/data/peer-types';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { getIconClassName } from '../../../sdk/orm/table/table';
import { SaveButton } from '../../components/save-button';
import { ScreenTabBody, Tabs } from '../../components/tabs';
import { IOSchemaEditor } from '../../editor/io-schema-editor';
import { Tooltip } from '../../mentions/tooltip';
import { openDoc } from '../records/open-doc';
import { DescriptionField, NameField, RecordHeader } from '../records/record-fields';
import { RecordLoader } from '../records/record-loader';
import { IconPicker } from './icon-picker';

/**
 * Shared by the name field and the header, so both show the same hint.
 */
const NAME_HINT = 'Value type name';
const ICON_HELP =
  'Icon classes can be found at: [Bootstrap Icons](https://icons.getbootstrap.com/)';

/**
 * For an unknown ID `openDoc` gives undefined, which leads to the not-found text. The key starts a
 * new loader for another ID, so edits to one type cannot carry over to the next.
 */
export function PeerTypeDetails({ peerTypeId }: { peerTypeId: string }) {
  return (
    <RecordLoader
      key={peerTypeId}
      load={() => openDoc(PeerTypes(), peerTypeId)}
      titleOf={({ name }) => name || 'Type'}
      notFoundText="Type not found"
      list={{ route: 'peer-types', label: 'Types' }}
    >
      {(doc) => <PeerTypeEditor doc={doc} />}
    </RecordLoader>
  );
}

/**
 * Both tab contents are built over the same document, so an edit made in one tab is still there
 * after a switch to the other.
 */
function PeerTypeEditor({ doc }: { doc: EditableDoc<PeerType> }) {
  const iconId = useId();
  const info = (
    <div className="vstack gap-3 p-1">
      <NameField name={doc.qs.name} hint={NAME_HINT} />
      <div>
        <label className="form-label small fw-semibold mb-1" htmlFor={iconId}>
          Icon Class:
        </label>
        <Tooltip markdownContent={ICON_HELP} />
        <IconPicker id={iconId} icon={doc.qs.iconClass} />
      </div>
      <DescriptionField description={doc.qs.description} />
    </div>
  );
  // The editor gets the observable itself, not its value, so that schema edits land in the
  // document that the button saves.
  const schema = (
    <div className="p-1">
      <IOSchemaEditor ioSchema={doc.qs.schema} simpleValueName="value" />
    </div>
  );

  return (
    <>
      <RecordHeader icon={getIconClassName(doc.table)} name={doc.qs.name} hint={NAME_HINT}>
        <SaveButton doc={doc} />
      </RecordHeader>
      <Tabs
        tabs={[
          { name: 'Info', content: <ScreenTabBody>{info}</ScreenTabBody> },
          { name: 'Schema', content: <ScreenTabBody>{schema}</ScreenTabBody> },
        ]}
      />
    </>
  );
}
