#include "functions/function_testing.h"

TEST_CASE("vector functions") {
  function_fixture script;
  const double position[] = {1, 2, 3};
  var_var_add_vector_toscope_byvalue(script.context.scope, "p", position);
  var_add_double(var_add_struct(script.context.scope, "flat")->as_scope(), "x", 1);
  script.check({
      {"$vector.tostring($vector.add($p,1,1,1,2))", "3.00 4.00 5.00"},
      {"$vector.tostring($vector.subtract(1,2,3,1,1,1,2))", "-1.00 0.00 1.00"},
      {"$vector.tostring($vector.compmult($p,$p))", "1.00 4.00 9.00"},
      {"$vector.tostring($vector.scale($p,-1),0)", "-1 -2 -3"},
      {"$vector.tostring($vector.normalize($vector.zero()))", "1.00 0.00 0.00"},
      {"$vector.tostring($vector.normalize(0,3,4))", "0.00 0.60 0.80"},
      {"$vector.tostring($vector.vectorproduct(1,0,0,0,1,0))", "0.00 0.00 1.00"},
      {"$vector.size(3,4,12)", "13.000000"},
      {"$vector.distance(1,1,1,4,5,1)", "5.000000"},
      {"$vector.scalarproduct($p,$p)", "14.000000"},
      {"$vector.equal($p,1,2,3)", "1"},
      {"$vector.equal($p,1,2,4)", "0"},
      {"$vector.getmaxaxis(0,-2,1)", "y-"},
      {"$vector.getmaxaxis(0,-2,1,d)", "A"},
      {"$vector.getmaxaxis(0,-2,1,D)", "y-"},
      {"$vector.getmaxaxis(1,-1,0)", "x+"},
      {"$vector.getmaxcomp(1,-5,2)", "5.000000"},
      {"$vector.tostring($p,-1)", "1 2 3"},
      {"sizeof($vector.tostring($p,30))", "68"},
      {"$vector.add($flat,$p)", "error: vec1-argument struct is not vector."},
      {"$vector.add($p)", "error: vec2.x-argument must be convertible to double."},
      {"$vector.scale(1,2)", "error: vec.z-argument must be convertible to double."},
      {"$vector.scale($p)", "error: factor-argument must be convertible to double."},
      {"$vector.getmaxaxis($p,1)", "error: mode-argument must be be a string, if given."},
  });
}
