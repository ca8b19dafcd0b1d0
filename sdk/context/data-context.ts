import { TableContainer } from '../orm/table/container';
import { EventRegistry } from '../orm/table/event-registry';
import { Table } from '../orm/table/table';
import type {
  AnyTableConstructor,
  DataSource,
  ITableMetaData,
  RowSchema,
  TableDependencies,
} from '../orm/types';
import { getPackageLoaderFactory } from './current';
import type { IPackageLoader } from './types';
import type { UserContext } from './user-context';

/** One store, the personal one or a group's, with everything that its tables share. */
export class DataContext {
  readonly userContext: UserContext;
  /** Absent for the personal store. */
  readonly groupId?: string;
  /** The group id, or the user id for the personal store. */
  readonly dataContextId: string;
  readonly eventRegistry: EventRegistry;
  readonly dataSourceFactory: (metaData: ITableMetaData, schema?: RowSchema) => DataSource;
  readonly tableContainer: TableContainer;
  /** Absent in a process that has not loaded the package machinery. */
  readonly packageLoader?: IPackageLoader;
  #disposal?: Promise<void>;

  constructor(userContext: UserContext, groupId?: string) {
    this.userContext = userContext;
    this.groupId = groupId;
    this.dataContextId = groupId ?? userContext.userId;
    this.eventRegistry = new EventRegistry(this.dataContextId, userContext.eventNamePrefix);
    this.dataSourceFactory = (metaData, schema) =>
      userContext.dataSourceFactory(metaData, schema, groupId);
    this.tableContainer = new TableContainer(
      (metaData, schema, tableClass) => this.createTable(metaData, schema, tableClass),
      groupId,
    );
    // Last, because the loader's constructor reads all of the above.
    this.packageLoader = getPackageLoaderFactory()?.(this);
  }

  setAsDefault(): void {
    this.userContext.defaultDataContext(this);
  }

  createTableDependencies(metaData: ITableMetaData, schema?: RowSchema): TableDependencies {
    return {
      dataSource: this.dataSourceFactory(metaData, schema),
      eventRegistry: this.eventRegistry,
      schema,
      groupId: this.groupId,
      dataContext: this,
    };
  }

  createTable(
    metaData: ITableMetaData,
    schema?: RowSchema,
    tableClass: AnyTableConstructor = Table,
  ): Table {
    return new tableClass(metaData, this.createTableDependencies(metaData, schema));
  }

  /** Runs once; every caller gets the same outcome. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    try {
      await this.packageLoader?.dispose();
    } finally {
      this.tableContainer.dispose();
      this.eventRegistry.clear();
    }
  }
}
