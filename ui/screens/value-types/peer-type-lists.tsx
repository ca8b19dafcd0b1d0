/*
 * Lists the rows of the peer types table under the path `peer-types`, and supplies the list with
 * the row that a new name turns into.
 */
import { type PeerType, PeerTypes } from '../../../sdk/data/peer-types';
import { IOSchemaType } from '../../../sdk/data/tools/tools';
import { getIconClassName } from '../../../sdk/orm/table/table';
import { newid } from '../../../sdk/util/ids';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';
import { RecordList } from '../records/record-list';

export function PeerTypeLists() {
  const table = PeerTypes();
  useTabTitle('Types');
  return (
    <RecordList
      table={table}
      path="peer-types"
      placeholderName="value type"
      iconOf={({ iconClass }) => iconClass || getIconClassName(table)}
      newRow={newPeerType}
    />
  );
}

function newPeerType(name: string): PeerType {
  // A new row has a schema from the start: type `none` and no fields.
  const schema = { type: IOSchemaType.none, fields: [] };
  return { peerTypeId: newid(), name, description: '', schema };
}
