#include <algorithm>
#include <filesystem>
#include <string>
#include <system_error>

#include "core/character_sets.h"
#include "gui/widgets/stock.h"

namespace {

namespace fs = std::filesystem;

struct file_row {
  std::string name;  // as a text
  bool folder;
  uintmax_t bytes;
};

std::string readable_size(uintmax_t bytes) {
  constexpr const char* units[] = {" B", " kB", " MB", " GB", " TB"};
  int unit = 0;
  while (bytes >= 10000 && unit < 4) {
    bytes = (bytes + 500) / 1000;
    ++unit;
  }
  return std::to_string(bytes) + units[unit];
}

// What can be read of a folder; hidden files are left out.
std::vector<file_row> read_folder(const fs::path& folder, const std::string& ending) {
  std::vector<file_row> rows;
  std::error_code problem;
  for (fs::directory_iterator each(folder, problem), end; !problem && each != end; each.increment(problem)) {
    std::error_code unreadable;
    const std::string name = each->path().filename();
    const bool folder_row = each->is_directory(unreadable);
    if (name.starts_with('.') || (!folder_row && !name.ends_with(ending))) continue;
    const uintmax_t bytes = folder_row ? 0 : each->file_size(unreadable);
    rows.push_back({utf8_as_text(name), folder_row, unreadable ? 0 : bytes});
  }
  std::ranges::sort(rows, [](const file_row& a, const file_row& b) {
    return a.folder != b.folder ? a.folder : a.name < b.name;
  });
  rows.insert(rows.begin(), {"..", true, 0});
  return rows;
}

// Rows to choose from: statechange when another one is selected, activate when it is chosen.
class file_list : public ggi_widget {
 public:
  file_list() : ggi_widget("FileList") {
    flags |= WIDGET_FOCUSABLE;
    stretch = STRETCH_ALL;
  }

  const file_row* selected() const { return selected_ < rows_.size() ? &rows_[selected_] : nullptr; }
  void show(std::vector<file_row> rows, const std::string& select) {
    rows_ = std::move(rows);
    selected_ = std::ranges::find(rows_, select, &file_row::name) - rows_.begin();
    ask_layout();
  }

  widget_sizes measure() override {
    return {{100, row_height()}, {300, row_height() * static_cast<int>(rows_.size())}};
  }

  void paint(widget_canvas& to) override {
    to.fill(area(), PAL_FIELD);
    const font* const letters = widget_font();
    if (!letters) return;
    const int height = row_height();
    const auto first = static_cast<size_t>(std::max(to.clip().y - area().y, 0) / height);
    for (size_t i = first; i < rows_.size(); ++i) {
      const widget_area row = row_area(i);
      if (row.y >= to.clip().bottom()) break;
      const bool marked = i == selected_;
      if (marked) to.fill(row, focused() ? PAL_MARK : PAL_HIGHLIGHT);
      const ggi_color text = readable_on(to.color(!marked     ? PAL_FIELD
                                                  : focused() ? PAL_MARK
                                                              : PAL_HIGHLIGHT));
      const file_row& file = rows_[i];
      to.text(row.x + 8, row.y + 3, file.folder ? file.name + "/" : file.name, text, letters);
      if (file.folder) continue;
      const std::string size = readable_size(file.bytes);
      const int x = row.right() - 8 - static_cast<int>(size.size()) * letters->glyphs.xspacing;
      if (x > row.x + 16 + static_cast<int>(file.name.size()) * letters->glyphs.xspacing) {
        to.text(x, row.y + 3, size, mixed(text, to.color(PAL_FIELD), marked ? 0 : 100), letters);
      }
    }
  }
  bool opaque() const override { return true; }

  bool event(const widget_event& what) override {
    if (what.pressed() == 1) {
      const int row = (what.pointer.y - area().y) / row_height();
      select(row, what);
      if (what.pointer.clicks == 2 && selected() && row == static_cast<int>(selected_))
        fire(WIDGET_ACTIVATE, &what);
      return true;
    }
    if (!focused()) return false;
    const int here = selected() ? static_cast<int>(selected_) : -1;
    const int page = parent() ? std::max(parent()->inside().height / row_height() - 1, 1) : 1;
    const int last = static_cast<int>(rows_.size()) - 1;
    switch (what.key()) {
      case GII_UP:
        return select(std::max(here - 1, 0), what);
      case GII_DOWN:
        return select(std::min(here + 1, last), what);
      case GII_PAGE_UP:
        return select(std::max(here - page, 0), what);
      case GII_PAGE_DOWN:
        return select(std::min(here + page, last), what);
      case GII_HOME:
        return select(0, what);
      case GII_END:
        return select(last, what);
      case GII_ENTER:
        if (!selected()) return false;
        fire(WIDGET_ACTIVATE, &what);
        return true;
      default:
        return jump_to(what);
    }
  }

 private:
  static int row_height() {
    const font* const letters = widget_font();
    return (letters ? letters->glyphs.height : 10) + 6;
  }
  widget_area row_area(size_t index) const {
    return {area().x, area().y + static_cast<int>(index) * row_height(), area().width, row_height()};
  }
  bool select(int row, const widget_event& what) {
    if (row < 0 || row >= static_cast<int>(rows_.size())) return true;
    selected_ = row;
    if (parent()) parent()->show_part(row_area(row));
    changed();
    fire(WIDGET_STATECHANGE, &what);
    return true;
  }
  // A letter selects the next name that begins with it.
  bool jump_to(const widget_event& what) {
    if (what.key() <= ' ' || what.key() > 255) return false;
    for (size_t i = 1; i <= rows_.size(); ++i) {
      const size_t row = (selected_ + i) % rows_.size();
      if (rows_[row].name[0] == static_cast<char>(what.key())) return select(static_cast<int>(row), what);
    }
    return true;
  }

  std::vector<file_row> rows_;
  size_t selected_ = 0;
};

class file_dialog : public ggi_widget {
 public:
  file_dialog(int width, int height, const std::string& folder, const std::string& file,
              std::vector<file_filter> filters)
      : ggi_widget("FileDialog"),
        size_{std::max(width, 120), std::max(height, 120)},
        filters_(std::move(filters)) {
    stretch = STRETCH_ALL;
    if (filters_.empty()) filters_.push_back({"All", ""});
    place_ = ggiWidgetCreateText("", 20, 4095);
    list_ = new file_list;
    name_ = ggiWidgetCreateText(utf8_as_text(file).c_str(), 20, 1023);
    ggi_widget* const list = ggiWidgetCreateContainerScroller(list_, 100, 60);
    ggi_widget* const framed = ggiWidgetCreateFrame(list, 1);
    framed->stretch = STRETCH_ALL;
    ggi_widget* const labels =
        ggiWidgetCreateContainerLine(8, {ggiWidgetCreateMRLabel("File"), name_, nullptr});
    labels->stretch = STRETCH_WEST | STRETCH_EAST;
    ggi_widget* const way = ggiWidgetCreateContainerLine(8, {ggiWidgetCreateMRLabel("In  "), place_});
    way->stretch = STRETCH_WEST | STRETCH_EAST;
    ggiWidgetLinkChild(this, -1, ggiWidgetCreateContainerStack(8, {way, framed, labels}));
    if (filters_.size() > 1) add_filters();

    place_->callback = [this](ggi_widget&, widget_cbtype reason, const widget_event*) {
      if (reason == WIDGET_ACTIVATE) enter(ggiWidgetGetText(place_));
    };
    list_->callback = [this](ggi_widget&, widget_cbtype reason, const widget_event* what) {
      const file_row* const row = list_->selected();
      if (!row) return;
      if (reason == WIDGET_STATECHANGE && !row->folder) ggiWidgetSetText(name_, row->name.c_str());
      if (reason != WIDGET_ACTIVATE) return;
      if (row->folder)
        enter(folder_ / row->name);
      else
        fire(WIDGET_ACTIVATE, what);
    };
    name_->callback = [this](ggi_widget&, widget_cbtype reason, const widget_event* what) {
      if (reason != WIDGET_ACTIVATE || !*ggiWidgetGetText(name_)) return;
      const fs::path typed = name_on_disk(folder_ / ggiWidgetGetText(name_));
      std::error_code problem;
      if (fs::is_directory(typed, problem)) {
        ggiWidgetSetText(name_, "");
        enter(typed);
      } else {
        fire(WIDGET_ACTIVATE, what);
      }
    };
    enter(folder);
    if (folder_.empty()) enter(".");  // there is no such folder
  }

  int most_children() const override { return 1; }
  widget_sizes measure() override { return {child()->wanted().minimum, size_}; }
  void arrange() override { child()->place(inside()); }
  ggi_widget* focus_target() override { return list_; }

  std::string chosen() const {
    const char* const typed = ggiWidgetGetText(name_);
    if (!*typed) return {};
    return name_on_disk(folder_ / typed);  // which may be a whole path
  }

 private:
  void enter(const fs::path& wanted) {
    std::error_code problem;
    const fs::path folder = fs::canonical(name_on_disk(wanted), problem);
    if (problem || !fs::is_directory(folder, problem)) {
      ggiWidgetSetText(place_, utf8_as_text(folder_.native()).c_str());
      return;
    }
    const std::string came_from =
        folder == folder_.parent_path() ? utf8_as_text(folder_.filename().native()) : "..";
    folder_ = folder;
    show(came_from);
  }
  void show(const std::string& select) {
    ggiWidgetSetText(place_, utf8_as_text(folder_.native()).c_str());
    list_->show(read_folder(folder_, filters_[filter_].ending), select);
  }

  void add_filters() {
    ggi_widget* const row = ggiWidgetCreateContainerLine(4, {ggiWidgetCreateMRLabel("Show ")});
    for (size_t i = 0; i < filters_.size(); ++i) {
      ggi_widget* const choice = ggiWidgetMakeTextbutton(filters_[i].name.c_str());
      choice->callback = [this, i](ggi_widget& button, widget_cbtype reason, const widget_event*) {
        if (reason != WIDGET_ACTIVATE) return;
        filter_ = i;
        for (ggi_widget* each : button.parent()->children()) each->set_flag(WIDGET_SELECTED, each == &button);
        show("..");
      };
      choice->set_flag(WIDGET_SELECTED, i == 0);
      ggiWidgetLinkChild(row, -1, choice);
    }
    row->stretch = STRETCH_WEST;
    ggiWidgetLinkChild(child(), -1, row);
  }

  const widget_size size_;
  std::vector<file_filter> filters_;
  size_t filter_ = 0;
  fs::path folder_;
  ggi_widget *place_, *name_;
  file_list* list_;
};

}  // namespace

ggi_widget* ggiWidgetCreateFileDialog(int width, int height, const std::string& folder,
                                      const std::string& file, std::vector<file_filter> filters) {
  return new file_dialog(width, height, folder, file, std::move(filters));
}

std::string ggiWidgetGetChosenFile(const ggi_widget* widget) {
  const auto* const dialog = dynamic_cast<const file_dialog*>(widget);
  return dialog ? dialog->chosen() : std::string();
}
