// The stock of widgets from which dialogs and scripts build windows.
//
// Each function makes a new widget that nobody owns yet: link it somewhere, or end it with ggiWidgetDestroy.
// Containers take over the children that they are given; null ones are left out.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "gui/widgets/widget.h"

struct font;
struct ggi_colorframe;

// ---- Containers ----

// Children side by side, or one above the other. They have their optimal sizes where there is room for them
// and shrink evenly to their minimum otherwise; spare room goes to those that stretch both ways.
ZT_API ggi_widget* ggiWidgetCreateContainerLine(int spacing, std::initializer_list<ggi_widget*> children);
ZT_API ggi_widget* ggiWidgetCreateContainerStack(int spacing, std::initializer_list<ggi_widget*> children);
// Shows a part of its child, with a bar where that is not all of it.
ZT_API ggi_widget* ggiWidgetCreateContainerScroller(ggi_widget* child, int min_width, int min_height);
// A background with an edge around it. Escape activates it, if it has a callback.
ZT_API ggi_widget* ggiWidgetCreateFrame(ggi_widget* child, int padding);
// Takes a press outside of its child, anywhere in the window, and Escape as activation: for menus.
ZT_API ggi_widget* ggiWidgetCreateAntiButton(ggi_widget* child);
// With a title by which it is moved. Its close box and Escape activate it.
ZT_API ggi_widget* ggiWidgetCreateWindow(const char* title, ggi_widget* child);

// ---- Leaves ----

// A text in the program's fonts, with control bytes (styled_text.h). Without a text it shows the string that
// scripts assign. The color is used when its alpha is not 0.
ZT_API ggi_widget* ggiWidgetCreateMRLabel(const char* text);
ZT_API ggi_widget* ggiWidgetCreateMRLabelExt(const char* text, const font* which, const ggi_color* color);
// A text that wraps, and wants to be some `columns` wide.
ZT_API ggi_widget* ggiWidgetCreateMessage(const char* text, int columns);
// Activated by a release inside, the space bar, Enter and its hot key.
ZT_API ggi_widget* ggiWidgetMakeTextbutton(const char* text);
ZT_API ggi_widget* ggiWidgetMakeMenuTextbutton(const char* text);  // flat, until the pointer is on it
// One line to type into, for `most` characters. Enter activates; Up and Down bring back what was entered.
ZT_API ggi_widget* ggiWidgetCreateText(const char* text, int columns, int most);
ZT_API const char* ggiWidgetGetText(const ggi_widget* text);
ZT_API void ggiWidgetSetText(ggi_widget* widget, const char* text);
// Lines that wrap, between a smallest and a largest number of them. The buffer holds `capacity` bytes with
// its end. Control and Enter activate it; each change is a statechange.
enum text_area_options : uint32_t { TEXT_AREA_EDITABLE = 0x1, TEXT_AREA_HOVERS = 0x2 };
ZT_API ggi_widget* ggiWidgetCreateMRTextArea(const char* text, int columns, int min_lines, int max_lines,
                                             int capacity, uint32_t options);
ZT_API ggi_widget* ggiWidgetCreateMRTextAreaExt(const char* text, int columns, int min_lines, int max_lines,
                                                int capacity, uint32_t options, const font* which,
                                                const ggi_color* color);
// Takes the picture over. What has the key color is transparent; null: the alpha tells.
ZT_API ggi_widget* ggiWidgetCreateImage(ggi_colorframe* picture, const ggi_color* key);

// ---- Choosing a file ----

// Shows a folder; activated when a file is chosen. The filters are pairs of a name and the ending of the
// files that it shows, "" for all.
struct file_filter {
  std::string name, ending;
};
ggi_widget* ggiWidgetCreateFileDialog(int width, int height, const std::string& folder,
                                      const std::string& file, std::vector<file_filter> filters);
std::string ggiWidgetGetChosenFile(const ggi_widget* file_dialog);  // with its folder; "" without a name
