#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "functions/function_testing.h"
#include "tests/support/temporary_file.h"

namespace {

// A folder of its own, known to the script as $dir, with "lines.txt" in it.
class file_fixture : public function_fixture {
 public:
  file_fixture() {
    folder.write("lines.txt", "first\r\nsecond\n\nlast");
    var_add_string(context.scope, "dir", folder.path("").c_str());
    for (const char* variable : {"f", "g", "h"}) var_add_struct(context.scope, variable);
  }

  temporary_folder folder;
};

}  // namespace

TEST_CASE("paths and directories") {
  file_fixture script;
  script.check({
      {"$file.getdir(\"a/b/c\")", "a/b"},
      {"$file.getdir(name)", "name"},
      {"$file.getdir(\"/name\")", ""},
      {"$file.exists($dir+\"lines.txt\")", "1"},
      {"$file.size($dir+\"lines.txt\")", "19"},
      {"$file.isdir($dir)", "1"},
      {"$file.isdir($dir+\"lines.txt\")", "0"},
      {"$file.mage($dir+\"lines.txt\")<60", "1"},
      {"$file.exists($dir+none)", "0"},
      {"$file.isdir($dir+none)+$file.size($dir+none)+$file.mtime($dir+none)+$file.mage($dir+none)", "-4"},
      {"$file.mkdir($dir+sub)", "0"},
      {"$file.mkdir($dir+sub)", "-1"},
      {"$file.rename($dir+\"lines.txt\",$dir+b)", "0"},
      {"$file.mkdir($dir+\"S\xfc\xdf\")", "0"},  // ISO 8859-1, as clients write it
      {"$file.rmdir($dir+\"Süß\")", "0"},
      {"$file.symlink(b,$dir+a)", "0"},
      {"$file.link($dir+b,$dir+\".hidden\")", "0"},
      {"$file.scandir($dir).size", "3"},
      {"$file.scandir($dir)[0]+$file.scandir($dir)[2]", "asub"},
      {"typeof($file.scandir($dir+none))", "void"},
      {"$file.rmdir($dir+sub)+$file.unlink($dir+a)", "0"},
      {"$file.getfilepath(P,sh,x)!=\"\"", "1"},
      {"typeof($file.getfilepath(,\"no such file\"))", "void"},
      {"$file.chdir(1)", "error: ERROR: $func.file.chdir: argument must be a string."},
      {"$file.mkdir($dir,$dir,1)", "-1"},
      {"$file.mkdir($dir,$f)", "error: Optional mode Argument must be an integer."},
      {"$file.rename(a)", "error: Second argument must be a string."},
      {"$file.unlink()", "error: Argument must be a string."},
      {"$file.getfilepath(1,a)", "error: First argument must be a string, if given."},
  });
}

TEST_CASE("opening files") {
  file_fixture script;
  umask(022);
  script.check({
      {"typeof($file.open($dir+none,r))", "void"},
      {"$file.open($dir+new,RC).close()", ""},
      {"$file.exists($dir+new)", "1"},
      {"typeof($file.open($dir+new,wce))", "void"},
      {"$file.open($dir+new,rx)", "error: Unknown file flag."},
      {"$file.open($dir+new,ct)", "error: Opening neither read nor write?"},
      {"$file.open(1,r)", "error: ERROR: $func.file.open: Filename argument must be a string."},
      {"$file.close(text+$f)", "error: Filedescriptor argument must be an integer."},
  });
  const auto mode = std::filesystem::status(script.folder.path("new")).permissions();
  CHECK(static_cast<int>(mode) == 0644);
}

TEST_CASE("writing, reading and copying") {
  file_fixture script;
  script.check({
      {"($f=$file.open($dir+out,rwct)).puts(a,12,b,$dir.x,c)", "4"},  // stops at what has no text
      {"$f.seek(0,end)", "4"},
      {"$f.seek(-3,cur)", "1"},
      {"$f.read(2)", "12"},
      {"$f.read(0)", ""},
      {"$f.read(100)", "b"},
      {"$f.seek(0)", "0"},
      {"($g=$file.open($dir+copy,wc)).fd>2", "1"},
      {"$f.copyto($g)", "4"},
      {"$f.copyto()", "error: targetfd argument must be given."},
      {"$f.copyto($dir.x)", "error: targetfd argument must be a valid fd or integer."},
      {"$f.copyto($dir+copy)", "error: targetfd argument must be a valid fd or integer."},
      {"$g.copyto($f)", "-1"},  // not open for reading
      {"$f.seek()", "error: Length argument must be an integer."},
      {"$f.debugdump()", "0"},
      {"$f.close()", ""},
      {"($h=$file.open($dir+next,wc)).fd>2", "1"},  // has the number of the closed one
      {"$f.puts(x)", "-1"},
      {"$f.close()", ""},
      {"$h.puts(y)", "1"},
      {"$file.puts(text)", "error: Filedescriptor argument must be an integer."},
      {"$file.gets()", "error: Filedescriptor argument must be an integer."},
  });
  CHECK(script.folder.read("copy") == "a12b");
  CHECK(script.folder.read("next") == "y");
}

TEST_CASE("lines come one by one, whatever they are read from") {
  file_fixture script;
  SUBCASE("a file") { script.evaluate("$f=$file.open($dir+\"lines.txt\",r)"); }
  SUBCASE("a pipe") { script.evaluate("$f=$file.popen(\"cat \"+$dir+\"lines.txt\",r)"); }
  SUBCASE("a socket") {
    int ends[2];
    REQUIRE(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
    const std::string text = script.folder.read("lines.txt");
    REQUIRE(write(ends[1], text.data(), text.size()) == 19);
    close(ends[1]);
    script.evaluate("$f=$file.open($dir+\"lines.txt\",r)");
    const int opened = std::stoi(script.evaluate("$f.fd"));
    dup2(ends[0], opened);
    close(ends[0]);
  }
  script.check({
      {"$f.gets()", "first"},
      {"$file.read($f.fd,3)", "sec"},  // goes on where the line ended
      {"$file.gets($f.fd)", "ond"},
      {"$f.gets()", ""},
      {"$f.gets()", "last"},
      {"$f.gets()", ""},
      {"typeof($f.gets())", "string"},
      {"$f.close()", ""},
  });
}

TEST_CASE("variables survive being saved, however long") {
  file_fixture script;
  var_scope* saved = var_add_struct(script.context.scope, "saved")->as_scope();
  const std::string long_text(9000, 'x');
  var_add_string(saved, "long", long_text.c_str());
  var_add_int(var_add_struct(saved, "inner")->as_scope(), "n", -3);
  var_add_string(saved, "last", "two\nlines");
  script.check({
      {"$var.serialize($f=$file.open($dir+out,rwct),$saved)", ""},
      {"$f.seek(0)", "0"},
      {"$var.deserialize($f,$g)", ""},
      {"$g.long==$saved.long", "1"},
      {"$g.inner.n", "-3"},
      {"$g.last", "two\nlines"},
      {"$f.close()", ""},
  });
}

TEST_CASE("commands") {
  file_fixture script;
  script.check({
      {"$file.popen(\"echo a b\",r).gets()", "a b"},
      {"($f=$file.popen(\"tr a-z A-Z\",rw)).puts($f.w,\"hello\\n\")", "6"},
      {"$file.close($f.w)", ""},
      {"$file.gets($f.r)", "HELLO"},
      {"$file.close($f.r)", ""},
      {"$file.popen(true,\"\")", "error: Opening neither read nor write?"},
      {"$file.popen(true,rc)", "error: Unknown file flag."},
      {"$file.popen(1,r)", "error: commandline argument must be a string."},
  });
}

TEST_CASE("locks") {
  file_fixture script;
  script.evaluate("$f=$file.open($dir+\"lines.txt\",rw)");
  CHECK(script.evaluate("$f.lock(w)") == "0");
  const pid_t other = fork();
  if (other == 0) {
    const int file = open(script.folder.path("lines.txt").c_str(), O_RDWR);
    struct flock whole = {};
    whole.l_type = F_WRLCK;
    _exit(fcntl(file, F_SETLK, &whole) == -1 ? 7 : 0);
  }
  int status = 0;
  waitpid(other, &status, 0);
  CHECK(WEXITSTATUS(status) == 7);
  script.check(
      {{"$f.lock(u)", "0"}, {"typeof($f.lock())", "void"}, {"$f.lock(gw)", "0"}, {"$f.close()", ""}});
}

TEST_CASE("a form is as long as it says") {
  file_fixture script;
  script.check({
      {"($f=$file.open($dir+out,wc)).http_post(name,\"a b\",\"|up\",$dir+\"lines.txt\")", "0"},
      {"$f.http_post(\"|up\",$dir+none)", "1"},
      {"$f.http_post()", "error: Must send at least one field."},
      {"$f.http_post(name)", "error: content argument must be given and a string."},
      {"$f.http_post(1,a)", "error: name argument must be given and a string."},
  });
  const std::string sent = script.folder.read("out");
  const size_t body = sent.find("\r\n\r\n") + 4;
  const size_t length = sent.find("Content-Length: ") + 16;
  CHECK(std::stoul(sent.substr(length)) == sent.size() - body);
  CHECK(sent.find("form-data; name=\"name\"\r\n\r\na b\r\n") != sent.npos);
  CHECK(sent.find("name=\"up\"; filename=\"lines.txt\"") != sent.npos);
  CHECK(sent.find("\r\n\r\n" + script.folder.read("lines.txt") + "\r\n--") != sent.npos);
}
