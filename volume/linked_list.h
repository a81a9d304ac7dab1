// Singly linked lists of records that begin anew at the head: fields, attachments, redirections of names.
//
// A list is a pointer to its first record, held by its owner; a record leads on through its member `next`.
#pragma once

template <class Record>
void list_push(Record** list, Record* record) {
  record->next = *list;
  *list = record;
}

// False when the record is not in the list.
template <class Record>
bool list_unlink(Record** list, Record* record) {
  for (; *list; list = &(*list)->next) {
    if (*list != record) continue;
    *list = record->next;
    record->next = nullptr;
    return true;
  }
  return false;
}

// The newest record that matches, or null.
template <class Record, class Matches>
Record* list_find(Record* first, Matches&& matches) {
  while (first && !matches(*first)) first = first->next;
  return first;
}

// Record n, the newest being 0, or null.
template <class Record>
Record* list_at(Record* first, int n) {
  if (n < 0) return nullptr;
  while (first && n-- > 0) first = first->next;
  return first;
}

// Takes out the records one by one, newest first.
template <class Record, class Destroy>
void list_clear(Record** list, Destroy&& destroy) {
  while (Record* const record = *list) {
    *list = record->next;
    record->next = nullptr;
    destroy(record);
  }
}
